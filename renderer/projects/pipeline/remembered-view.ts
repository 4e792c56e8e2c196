/** Whether the user looks at a loop project as a list or as a loop, remembered for each project on this machine. */
export type PipelineView = 'list' | 'loop'

const pipelineViewKey = (projectId: string) => `plovin.pipeline.view.${projectId}`

export function readPipelineView(projectId: string): PipelineView {
  try {
    return localStorage.getItem(pipelineViewKey(projectId)) === 'list' ? 'list' : 'loop'
  } catch {
    return 'loop'
  }
}

export function storePipelineView(projectId: string, view: PipelineView) {
  try {
    localStorage.setItem(pipelineViewKey(projectId), view)
  } catch {
    // Then it is chosen anew the next time.
  }
}
