/** Which pull-request report the user has put away: the same one doesn’t open by itself again. */

const keyOf = (projectId: string) => `plovin:stage06-report-seen:${projectId}`

export function reportSeen(projectId: string): string | null {
  try {
    return localStorage.getItem(keyOf(projectId))
  } catch {
    return null
  }
}

export function markReportSeen(projectId: string, signature: string) {
  try {
    localStorage.setItem(keyOf(projectId), signature)
  } catch {
    // Without storage it opens once more.
  }
}
