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
  /** The run that takes up the request has a higher number than this. Null when it is the stage's first run. */
  afterRun: number | null
  /**
   * Answers whether the stage has taken the request. A failure is shown beside the comment. After `false`, the stage’s own
   * screen says why it wasn't taken.
   */
  send: (feedback: string) => Promise<boolean | Failure>
  /** Why nothing can be sent now. Null when something can. */
  unavailable: string | null
}

export type Comments = ReturnType<typeof useComments>

/** How often the comments are loaded again, since colleagues comment on other computers. */
const POLL_MS = 20_000

const NONE: Comment[] = []
const bridge = () => window.plovin!.comments

/** The list, kept up to date: by time, when the user comes back to the window, and when something changes here. */
function useCommentList(artifactId: string | undefined) {
  const { online } = useConnectivity()
  const list = useApi('comments.list', artifactId && (() => bridge().list(artifactId)), [artifactId], {
    everyMs: online ? POLL_MS : null,
    failure: 'Couldn’t load the comments.',
  })
  const { reload, look } = list
  useOnReturn(() => {
    if (online) look()
  })
  useEffect(() => {
    return bridge().onChanged(changedId => {
      if (changedId === artifactId) reload()
    })
  }, [artifactId, reload])
  return list
}

export function useComments(artifact: CommentedArtifact | null) {
  const id = artifact?.id
  const { data, loading, error, reload } = useCommentList(id)
  const { me } = useWorkspace()
  const { canRun } = useStageAccess()
  const [busy, setBusy] = useState<string | null>(null)
  const [replyingTo, setReplyingTo] = useState<readonly string[]>([])
  // Why the last action has failed. Undefined when it hasn't: then a failure to load the list is shown. Null once the user
  // has dismissed the message, whichever it was.
  const [failure, setFailure] = useState<string | null | undefined>()

  /** `failureText` is said when the request breaks off without an answer. */
  async function change<T>(key: string, request: () => Promise<Result<T>>, failureText: string) {
    setBusy(key)
    setFailure(undefined)
    const answer = await ask(request, failureText)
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
    /** While this is false, nobody knows whether there are any comments. */
    isLoaded: data !== null || !id,
    error: failure === undefined ? error : failure,
    /** "new" while a comment is being added, or the id of the one that is being changed. */
    busy,
    canComment: me?.permissions.canComment ?? true,
    canSend: canRun,
    canResolve: ({ authorId }: Pick<Comment, 'authorId'>) =>
      me?.membership?.role === 'admin' || (me?.membership != null && authorId === me.membership.id),
    /** The ids of the comments that the user writes a reply to. Their threads stay visible when somebody resolves them. */
    replyingTo,
    startReply: (comment: Pick<Comment, 'id'>) =>
      setReplyingTo(ids => [...ids.filter(commentId => commentId !== comment.id), comment.id]),
    endReply: (comment: Pick<Comment, 'id'>) =>
      setReplyingTo(ids => ids.filter(commentId => commentId !== comment.id)),
    clearError: () => setFailure(null),
    reload,
    add: (input: Pick<NewComment, 'text' | 'anchor' | 'parentId'>) =>
      save('new', () => bridge().create(id!, { version: artifact!.currentVersion, ...input })),
    resolve: (comment: Comment, resolved = true) =>
      save(comment.id, () => bridge().resolve(comment.id, resolved)),
    /** Sends a thread to the stage as a change request, and notes that on the comment. Answers whether both were done. */
    async send(thread: Thread, request: ChangeRequest, sectionTitle: string | null) {
      const { projectId, stageNumber, afterRun, send } = request
      const { id: commentId } = thread.root
      let isTaken = false
      const isDone = await change<unknown>(
        commentId,
        async () => {
          const answer = await send(changeRequestText(thread, artifact!.fileName, sectionTitle))
          if (typeof answer === 'object') return { ok: false, error: answer }
          isTaken = answer
          if (!isTaken) return { ok: true, data: null }
          return bridge().markSent(commentId, { projectId, stageNumber, afterRun })
        },
        'Something went wrong sending the change request.',
      )
      return isTaken && isDone
    },
  }
}
