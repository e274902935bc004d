/** The dialog that connects a model, as messages name it. The page offers a button to it wherever one does. */
export const connectionDialog = '「API 设置」'
