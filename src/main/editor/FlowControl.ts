/**
 * So many characters may wait for the page: a program that prints without end must not fill the memory, and what it
 * printed before it was stopped is still drawn.
 */
const mostWaiting = 200_000

/** Has a program pause while the page is behind with drawing what it prints. */
export class FlowControl {
  private waiting = 0
  private isPaused = false

  constructor(private readonly output: { pause(): unknown; resume(): unknown }) {}

  sent(length: number): void {
    this.waiting += length
    if (this.waiting > mostWaiting) this.pause(true)
  }

  drawn(length: number): void {
    this.waiting -= length
    if (this.waiting < mostWaiting / 2) this.pause(false)
  }

  private pause(isPaused: boolean): void {
    if (isPaused === this.isPaused) return
    this.isPaused = isPaused
    if (isPaused) this.output.pause()
    else this.output.resume()
  }
}
