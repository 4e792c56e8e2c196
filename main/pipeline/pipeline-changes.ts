// Who keeps the pipeline file of the repositories in step with the projects hears here when the two may differ.

type Listener = (projectId: string) => void

let listener: Listener = () => {}

/** Told the project after its pipeline was changed, and after work that may have moved its base branch. */
export function onPipelineChange(next: Listener): void {
  listener = next
}

export const pipelineChanged = (projectId: string): void => listener(projectId)
