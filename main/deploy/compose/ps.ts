// How the services of a stack stand.

export interface ComposeRow {
  service: string
  /** "running", "exited" */
  state: string
  /** Empty: nothing checks it. */
  health: string
  exitCode: number
}

/** Reads `docker compose ps --format json`: older versions print one list, newer ones a line for each. */
export function parsePs(text: string): ComposeRow[] {
  try {
    const rows = text.trimStart().startsWith('[')
      ? JSON.parse(text)
      : text
          .split('\n')
          .filter(line => line.startsWith('{'))
          .map(line => JSON.parse(line))
    return rows.map(({ Service = '', State = '', Health = '', ExitCode = 0 }) => ({
      service: Service,
      state: State.toLowerCase(),
      health: Health.toLowerCase(),
      exitCode: Number(ExitCode) || 0,
    }))
  } catch {
    return []
  }
}
