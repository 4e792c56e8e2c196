/** The comments on an artifact as a list, for screens that don’t show the artifact itself. */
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
  const [isComposing, setComposing] = useState(false)
  const hasNothingToShow = comments.isLoaded && !visible.length && !resolvedButton && !isComposing

  const submit = async (text: string) => {
    const isAdded = await comments.add({ text, anchor: null })
    if (isAdded) setComposing(false)
    return isAdded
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
        hasNothingToShow && <p className={styles.none}>No comments yet.</p>
      )}
      <CommentThreads
        threads={visible}
        artifact={artifact}
        comments={comments}
        changeRequest={changeRequest}
      />
      {resolvedButton}
      {isComposing ? (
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
  /** The stage that made the artifact. Null when the project doesn’t have it any more. */
  stage: Stage | null
  artifact: Artifact
  /** Called when the stage works again, on a change request that somebody has sent from here. */
  onRun: () => void
}

export function ArtifactCommentsSection({ projectId, stage, artifact, onRun }: ArtifactCommentsSectionProps) {
  const comments = useComments(artifact)
  const changeRequest = useArtifactChangeRequest(projectId, stage, artifact)

  // A comment that is sent gets its run a moment later. Only those that were first seen unsent are watched: the runs of the
  // others are no news.
  const watchedIds = useRef(new Set<string>())
  const reportRun = useEffectEvent(onRun)
  useEffect(() => {
    for (const { id, sentAsChangeRequest, runId } of comments.comments) {
      if (!sentAsChangeRequest) watchedIds.current.add(id)
      else if (runId && watchedIds.current.delete(id)) reportRun()
    }
  }, [comments.comments])

  const openCount = comments.comments.filter(({ parentId, resolved }) => !parentId && !resolved).length
  return (
    <Part title="Comments" aside={openCount > 0 && <span className={styles.count}>{openCount}</span>}>
      <ArtifactComments artifact={artifact} comments={comments} changeRequest={changeRequest} />
    </Part>
  )
}
