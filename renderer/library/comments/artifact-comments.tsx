/** The comments on an artifact, for places that don’t show the artifact itself. */
import { MessageSquarePlus } from 'lucide-react'
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { Artifact, Stage } from '../../../main/session/records'
import { Button, InlineAlert, Loading } from '../../ui/kit'
import { Part } from '../part'
import { useArtifactChangeRequest } from './change-requests'
import { CommentComposer } from './comment-composer'
import { CommentThreads } from './comment-threads'
import styles from './comments.module.css'
import { type ChangeRequest, type CommentedArtifact, type Comments, useComments } from './use-comments'
import { useThreads } from './use-threads'

interface ArtifactCommentsProps {
  artifact: CommentedArtifact
  comments: Comments
  changeRequest: ChangeRequest | null
}

function ArtifactComments({ artifact, comments, changeRequest }: ArtifactCommentsProps) {
  const { visible, resolvedButton } = useThreads(comments)
  const [composing, setComposing] = useState(false)
  const submit = async (text: string) => {
    const added = await comments.add({ text, anchor: null })
    if (added) setComposing(false)
    return added
  }

  return (
    <section aria-label={`Comments on ${artifact.fileName}`} className={styles.comments}>
      {comments.error && (
        <InlineAlert
          tone="danger"
          actions={
            <Button variant="link" onClick={comments.clearError}>
              Dismiss
            </Button>
          }
        >
          {comments.error}
        </InlineAlert>
      )}
      {comments.loading ? (
        <Loading>Loading comments…</Loading>
      ) : (
        comments.known &&
        !visible.length &&
        !resolvedButton &&
        !composing && <p className={styles.none}>No comments yet.</p>
      )}
      <CommentThreads
        threads={visible}
        artifact={artifact}
        comments={comments}
        changeRequest={changeRequest}
      />
      {resolvedButton}
      {composing ? (
        <CommentComposer
          label="Comment"
          draftKey={artifact.id}
          busy={comments.busy === 'new'}
          onSubmit={submit}
          onCancel={() => setComposing(false)}
        />
      ) : (
        comments.canComment && (
          <Button size="sm" icon={MessageSquarePlus} onClick={() => setComposing(true)}>
            Add a comment
          </Button>
        )
      )}
    </section>
  )
}

interface ArtifactCommentsSectionProps {
  projectId: string
  /** That made it; null when the project doesn’t have it any more. */
  stage: Stage | null
  artifact: Artifact
  /** The stage works again, on what somebody has sent from here. */
  onRun: () => void
}

export function ArtifactCommentsSection({ projectId, stage, artifact, onRun }: ArtifactCommentsSectionProps) {
  const comments = useComments(artifact)
  const changeRequest = useArtifactChangeRequest(projectId, stage, artifact)
  // The run comes a moment after the comment was taken.
  const awaited = useRef(new Set<string>())
  const tell = useEffectEvent(onRun)
  useEffect(() => {
    for (const { id, sentAsChangeRequest, runId } of comments.comments) {
      if (!sentAsChangeRequest) awaited.current.add(id)
      else if (runId && awaited.current.delete(id)) tell()
    }
  }, [comments.comments])
  const open = comments.comments.filter(({ parentId, resolved }) => !parentId && !resolved).length
  return (
    <Part title="Comments" aside={open > 0 && <span className={styles.count}>{open}</span>}>
      <ArtifactComments artifact={artifact} comments={comments} changeRequest={changeRequest} />
    </Part>
  )
}
