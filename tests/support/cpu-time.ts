/** For tests of speed, which must not fail because the machine is busy with something else. */

/** Stated here because the tests beside the app's modules are compiled without Node's types. */
declare const process: { cpuUsage(): { user: number; system: number } }

/** The processor time that `work` takes, in milliseconds. Unlike the time on the clock, it leaves out waiting. */
export function cpuMsOf(work: () => unknown): number {
  const before = cpuMs()
  work()
  return cpuMs() - before
}

function cpuMs(): number {
  const { user, system } = process.cpuUsage()
  return (user + system) / 1000
}
