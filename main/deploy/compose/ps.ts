// Reads in which state Docker Compose lists the services of a stack.

export interface ComposeRow {
  service: string
  /** "running", "exited" */
  state: string
  /** "healthy", "unhealthy", "starting"; empty when the service has no health check. */
  health: string
  exitCode: number
}

/**
 * The output of `docker compose ps --format json`: older versions print one list, newer ones a line for each service. Empty also
 * when it can't be read.
 */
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
