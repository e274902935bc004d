/** Offers a file for download. */
export function downloadFile(name: string, content: Blob | string, type = 'text/plain;charset=utf-8'): void {
  const link = document.createElement('a')
  // The type applies to strings only; a blob keeps its own.
  link.href = URL.createObjectURL(typeof content === 'string' ? new Blob([content], { type }) : content)
  link.download = name
  link.click()
  // Revoking at once could cancel the download.
  setTimeout(() => URL.revokeObjectURL(link.href), 10_000)
}
