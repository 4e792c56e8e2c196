// What follows on testing. The stage after it hands in its start here, and decides itself whether it begins.

type Start = (projectId: string) => Promise<unknown>

let start: Start | null = null

/** Once, at start-up. */
export const afterTesting = (begins: Start): void => {
  start = begins
}

/** When what was tested is on the base branch. Never fails. */
export function startTestDeployment(projectId: string): void {
  start?.(projectId).catch(() => {})
}
