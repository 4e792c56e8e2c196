// Tells when a project's pipeline and the pipeline file in its repository may differ. Whoever keeps the two in step
// listens here.

type Listener = (projectId: string) => void

let listener: Listener = () => {}

/** Takes the one listener. It gets the id of a project after its pipeline was changed, or its base branch may have moved. */
export function onPipelineChange(next: Listener): void {
  listener = next
}

export const pipelineChanged = (projectId: string): void => listener(projectId)
