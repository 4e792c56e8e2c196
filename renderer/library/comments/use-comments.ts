/** The comments on one artifact: loaded, kept up to date, and every way to add to them. */
import { useEffect, useState } from 'react'
import type { Failure, Result } from '../../../main/core/result'
import type { NewComment } from '../../../main/pipeline/comments/input'
import type { Comment } from '../../../main/pipeline/records'
import type { Artifact } from '../../../main/session/records'
import { ask, useApi, useConnectivity, useOnReturn } from '../../ui/data'
import { useStageAccess, useWorkspace } from '../../ui/session'
import { changeRequestText, type Thread } from './threads'

export type CommentedArtifact = Pick<Artifact, 'id' | 'fileName' | 'currentVersion'>

/** Where comments on a document are sent to have it changed. */
export interface ChangeRequest {
  projectId: string
  stageNumber: number
  /** The run that takes the request up has a higher number; null: it is the stage's first. */
  afterRun: number | null
  /** Whether the stage has taken it. A failure is told beside the comment, `false` by the stage’s own screen. */
  send: (feedback: string) => Promise<boolean | Failure>
  /** Why nothing can be sent now. */
  unavailable: string | null
}

export type Comments = ReturnType<typeof useComments>

/** Colleagues answer on other computers. */
const POLL_MS = 20_000

const NONE: Comment[] = []
const bridge = () => window.plovin!.comments

export function useComments(artifact: CommentedArtifact | null) {
  const id = artifact?.id
  const { online } = useConnectivity()
  const { data, loading, error, reload, look } = useApi(
    'comments.list',
    id && (() => bridge().list(id)),
    [id],
    {
      everyMs: online ? POLL_MS : null,
      failure: 'Couldn’t load the comments.',
    },
  )
  useOnReturn(() => {
    if (online) look()
  })
  useEffect(
    () =>
      bridge().onChanged(changed => {
        if (changed === id) reload()
      }),
    [id, reload],
  )

  const { me } = useWorkspace()
  const { canRun } = useStageAccess()
  const [busy, setBusy] = useState<string | null>(null)
  const [answered, setAnswered] = useState<readonly string[]>([])
  /** What was said of the last action; null: it was put away, and with it what was said of the loading. */
  const [failure, setFailure] = useState<string | null | undefined>()

  async function change<T>(key: string, request: () => Promise<Result<T>>, broken: string) {
    setBusy(key)
    setFailure(undefined)
    const answer = await ask(request, broken)
    setBusy(null)
    if (answer.ok) reload()
    else setFailure(answer.error.message)
    return answer.ok
  }
  const save = <T>(key: string, request: () => Promise<Result<T>>) =>
    change(key, request, 'Something went wrong saving the comment.')

  return {
    artifactId: id ?? null,
    comments: data ?? NONE,
    loading,
    /** Else nobody knows whether there are any. */
    known: data !== null || !id,
    error: failure === undefined ? error : failure,
    /** "new" while a comment is added, else the id of the one that is changed. */
    busy,
    canComment: me?.permissions.canComment ?? true,
    canSend: canRun,
    canResolve: ({ authorId }: Pick<Comment, 'authorId'>) =>
      me?.membership?.role === 'admin' || (me?.membership != null && authorId === me.membership.id),
    /** The comments that the reader writes a reply to. Their threads stay, whoever resolves them meanwhile. */
    answered,
    answer: ({ id: to }: Pick<Comment, 'id'>, writes: boolean) =>
      setAnswered(last => [...last.filter(each => each !== to), ...(writes ? [to] : [])]),
    clearError: () => setFailure(null),
    reload,
    add: (input: Pick<NewComment, 'text' | 'anchor' | 'parentId'>) =>
      save('new', () => bridge().create(id!, { version: artifact!.currentVersion, ...input })),
    resolve: (comment: Comment, resolved = true) =>
      save(comment.id, () => bridge().resolve(comment.id, resolved)),
    async send(thread: Thread, request: ChangeRequest, sectionTitle: string | null) {
      const { projectId, stageNumber, afterRun, send } = request
      const { id: commentId } = thread.root
      let taken = false
      const marked = await change<unknown>(
        commentId,
        async () => {
          const answer = await send(changeRequestText(thread, artifact!.fileName, sectionTitle))
          if (typeof answer === 'object') return { ok: false, error: answer }
          taken = answer
          return taken
            ? bridge().markSent(commentId, { projectId, stageNumber, afterRun })
            : { ok: true, data: null }
        },
        'Something went wrong sending the change request.',
      )
      return taken && marked
    },
  }
}
