const ways: [RegExp, string][] = [
  [
    /\.xls[xm]$/i,
    "请用 code-exec 读取：const { Workbook } = require('exceljs')，再 await new Workbook().xlsx.readFile(路径)",
  ],
  [
    /\.(?:doc|ppt)x$/i,
    "请用 code-exec 读取：require('jszip').loadAsync(文件内容)，Word 的正文在 word/document.xml，幻灯片在 ppt/slides/",
  ],
  [/\.pdf$/i, '请用 shell-exec 执行 pdftotext -layout 文件 -（没有这个命令时需先安装 poppler）'],
  [
    /\.(?:doc|xls|ppt)$/i,
    '请先用 shell-exec 执行 soffice --headless --convert-to 转成新格式（需要 LibreOffice）',
  ],
]

/** How a file is read that holds words but is no plain text. */
export function otherWayToRead(path: string): string | undefined {
  return ways.find(([ending]) => ending.test(path))?.[1]
}
