/** How a project's pipeline file stands to the project, as the main process last saw it and while it looks again. */
import { useCallback, useEffect, useRef, useState } from 'react'
import type { PipelineFileState } from '../../../main/pipeline/pipeline-file/records'
import type { Project } from '../../../main/session/records'
import { ask } from '../../ui/data'

export interface PipelineFile {
  state: PipelineFileState | null
  loading: boolean
  /** Compares the file again. */
  refresh: () => void
}

/** Changes with whatever the file would say of the project. */
export const pipelineKey = (project: Project) =>
  JSON.stringify([
    project.id,
    project.templateId,
    project.templateVersion,
    project.pipelineKind,
    project.loop,
    project.stages.map(({ number, kind, name, mode, gateMode, maxAttempts, artifactName, tools }) => [
      number,
      kind,
      name,
      mode,
      gateMode,
      maxAttempts,
      artifactName,
      tools.join(),
    ]),
  ])

export function usePipelineFile(project: Project | null): PipelineFile {
  const id = project?.id ?? null
  const [state, setState] = useState<PipelineFileState | null>(null)
  const [round, setRound] = useState(0)
  const wanted = project && `${round} ${pipelineKey(project)}`
  const [settled, setSettled] = useState<string | null>(null)
  /** The project that the view has had an answer for: from then on only a fresh comparison says something new. */
  const known = useRef<string | null>(null)

  useEffect(() => {
    if (!id) return
    return window.plovin?.pipeline.onPipelineFile(next => {
      if (next.projectId === id) setState(next)
    })
  }, [id])

  useEffect(() => {
    if (!id || !wanted) return
    let current = true
    void ask(() => window.plovin!.pipeline.pipelineFileState(id, known.current === id)).then(answer => {
      if (!current) return
      known.current = id
      if (answer.ok) setState(answer.data)
      setSettled(wanted)
    })
    return () => {
      current = false
    }
  }, [id, wanted])

  const refresh = useCallback(() => setRound(last => last + 1), [])
  return { state: state?.projectId === id ? state : null, loading: wanted !== settled, refresh }
}
