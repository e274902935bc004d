/** Whether nothing is visible after the page has loaded. A single empty box counts as nothing. Runs in the page. */
export async function staysBlank(): Promise<boolean> {
  if (document.readyState !== 'complete') await new Promise((resolve) => addEventListener('load', resolve))
  await new Promise((resolve) => setTimeout(resolve, 300))
  if (document.body.innerText.trim()) return false
  const drawn = [...document.body.querySelectorAll('*')].filter((element) => {
    const { width, height } = element.getBoundingClientRect()
    return width > 0 && height > 0
  })
  const isMedia = (element: Element) =>
    /^(?:canvas|img|svg|video|iframe|object|embed|input|button|textarea|select)$/i.test(element.tagName)
  return drawn.length < 2 && !drawn.some(isMedia)
}
