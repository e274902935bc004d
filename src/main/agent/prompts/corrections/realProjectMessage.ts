/** Shows the model the project that it really works on. */
export function realProjectMessage(folder: string, structure: string): string {
  return `=== 真实项目结构（已定位到 agent 实际修改的项目 ${folder}，与宿主工作区不同）===
请以**这个项目**的现有文件为准，确认路由/入口/组件是否已存在；要修改的目标文件、路由指向的组件都应基于此项目核对，不要臆测"要新建组件/文件"——先确认它们是否已存在。
${structure || '（该项目结构扫描为空，请用 file-list / file-read 自行确认关键文件位置）'}`
}
