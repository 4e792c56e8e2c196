/** Where a stage’s work stands in git, as the main process says and goes on saying it. */
import { useEffect, useState } from 'react'
import type { StageGitState } from '../../../../main/git'
import { ask } from '../../../ui/data'

export function useStageGit(projectId: string, stageNumber: number) {
  const [state, setState] = useState<StageGitState | null>(null)
  const [retrying, setRetrying] = useState(false)

  useEffect(() => {
    let current = true
    const { stageGit, onStageGit } = window.plovin!.pipeline
    void ask(() => stageGit(projectId, stageNumber)).then(answer => {
      if (current && answer.ok) setState(answer.data)
    })
    const off = onStageGit(pushed => {
      if (pushed.projectId === projectId && pushed.stageNumber === stageNumber) setState(pushed)
    })
    return () => {
      current = false
      off()
    }
  }, [projectId, stageNumber])

  return {
    state,
    retrying,
    async retry() {
      setRetrying(true)
      const answer = await ask(() => window.plovin!.pipeline.stageGitRetry(projectId, stageNumber))
      setRetrying(false)
      if (answer.ok) setState(answer.data)
    },
  }
}
