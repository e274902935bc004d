/**
 * The name of the dialog that connects a model. The page adds a button that opens it to each message that contains this
 * name.
 */
export const connectionDialog = '「API 设置」'
