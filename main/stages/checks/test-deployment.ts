// Lets the test deployment begin by itself after testing. That stage registers what starts it, so that testing needn't know the stage.

type StartStage = (projectId: string) => Promise<unknown>

let startNextStage: StartStage | null = null

/** Called once, at start-up. `start` decides itself whether the stage really begins. */
export const afterTesting = (start: StartStage): void => {
  startNextStage = start
}

/** Called when the tested code has been merged into the base branch. Errors are the next stage's own business. */
export function startTestDeployment(projectId: string): void {
  startNextStage?.(projectId).catch(() => {})
}
