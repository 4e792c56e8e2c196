/** Where a stage’s work stands in git, as the main process says and goes on saying it. */
import { useState } from 'react'
import { ask, useApi } from '../../../ui/data'

export function useStageGit(projectId: string, stageNumber: number) {
  const { stageGit, stageGitRetry, onStageGit } = window.plovin!.pipeline
  const [retrying, setRetrying] = useState(false)
  const { data: state, set } = useApi(
    'pipeline.stageGit',
    () => stageGit(projectId, stageNumber),
    [projectId, stageNumber],
    {
      keep: false,
      follow: take =>
        onStageGit(
          pushed => pushed.projectId === projectId && pushed.stageNumber === stageNumber && take(pushed),
        ),
    },
  )
  return {
    state,
    retrying,
    async retry() {
      setRetrying(true)
      const answer = await ask(() => stageGitRetry(projectId, stageNumber))
      setRetrying(false)
      if (answer.ok) set(answer.data)
    },
  }
}
