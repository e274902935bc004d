/**
 * The maximum number of characters that wait for the page. It limits the memory for a program that prints endlessly,
 * and the output that is still drawn after the program was stopped.
 */
const mostWaiting = 200_000

/** Pauses a program while the page needs time to draw its output. */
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
