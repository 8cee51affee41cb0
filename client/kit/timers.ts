/** The timers of one thing that runs, such as a call or a replay. They stop together, so that none can be forgotten. */
export class Timers {
  private stops: (() => void)[] = []

  after(ms: number, act: () => unknown) {
    const timer = setTimeout(act, ms)
    return this.keep(() => clearTimeout(timer))
  }

  every(ms: number, act: () => unknown) {
    const timer = setInterval(act, ms)
    return this.keep(() => clearInterval(timer))
  }

  /** Tells each second how many have passed. It reads the clock, because a page in the background misses ticks. */
  seconds(tick: (seconds: number) => unknown) {
    const start = performance.now()
    return this.every(1000, () => tick(Math.round((performance.now() - start) / 1000)))
  }

  stop() {
    for (const stop of this.stops.splice(0)) stop()
  }

  private keep(stop: () => void) {
    this.stops.push(stop)
    return stop
  }
}
