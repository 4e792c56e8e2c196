/** A comment with its replies, and what can be done about it. */
import { Check, CornerUpRight, Reply, RotateCcw } from 'lucide-react'
import type { Comment } from '../../../main/pipeline/records'
import { formatDateTime, relativeTime } from '../../ui/format'
import { Avatar, Button, cx, LinkedText, Pill } from '../../ui/kit'
import { useWorkspace } from '../../ui/session'
import { CommentComposer } from './comment-composer'
import styles from './comments.module.css'
import type { Thread } from './threads'
import type { ChangeRequest, Comments } from './use-comments'

export interface CommentThreadProps {
  thread: Thread
  comments: Comments
  /** What the reader has in view: comments on other versions say so. */
  currentVersion: number
  changeRequest: ChangeRequest | null
  sectionTitle?: string | null
}

export function CommentThread({
  thread,
  comments,
  currentVersion,
  changeRequest,
  sectionTitle = null,
}: CommentThreadProps) {
  const { root, replies } = thread
  const { resolved, sentAsChangeRequest: sent } = root
  const replying = comments.answered.includes(root.id)
  const setReplying = (writes: boolean) => comments.answer(root, writes)
  const busy = comments.busy === root.id
  const reply = async (text: string) => {
    const added = await comments.add({ text, anchor: root.anchor, parentId: root.id })
    if (added) setReplying(false)
    return added
  }

  return (
    <article
      aria-label={`Comment by ${root.author}`}
      className={cx(styles.thread, resolved && styles.resolved)}
    >
      <CommentBody comment={root} currentVersion={currentVersion} />
      {replies.length > 0 && (
        <ul aria-label="Replies" className={styles.replies}>
          {replies.map(each => (
            <li key={each.id}>
              <CommentBody comment={each} currentVersion={currentVersion} />
            </li>
          ))}
        </ul>
      )}
      {(sent || resolved) && (
        <div className={styles.tags}>
          {sent && (
            <Pill size="sm" tone="accent">
              {root.runId ? 'Sent as change request · run started' : 'Sent as change request'}
            </Pill>
          )}
          {resolved && <Pill size="sm">Resolved</Pill>}
        </div>
      )}
      {replying ? (
        <CommentComposer
          label="Reply"
          draftKey={root.id}
          busy={comments.busy === 'new'}
          onSubmit={reply}
          onCancel={() => setReplying(false)}
        />
      ) : (
        <div className={styles.actions}>
          {comments.canComment && !resolved && (
            <Button size="sm" variant="ghost" icon={Reply} disabled={busy} onClick={() => setReplying(true)}>
              Reply
            </Button>
          )}
          {changeRequest && comments.canSend && !sent && !resolved && (
            <Button
              size="sm"
              variant="ghost"
              icon={CornerUpRight}
              disabled={busy || changeRequest.unavailable !== null}
              title={
                changeRequest.unavailable ??
                'The stage that produced this artifact runs again with this comment as feedback'
              }
              onClick={() => comments.send(thread, changeRequest, sectionTitle)}
            >
              Send as change request
            </Button>
          )}
          {comments.canResolve(root) && (
            <Button
              size="sm"
              variant="ghost"
              icon={resolved ? RotateCcw : Check}
              disabled={busy}
              onClick={() => comments.resolve(root, !resolved)}
            >
              {resolved ? 'Reopen' : 'Resolve'}
            </Button>
          )}
        </div>
      )}
    </article>
  )
}

function CommentBody({ comment, currentVersion }: { comment: Comment; currentVersion: number }) {
  const { author, authorId, createdAt, version, anchor, parentId, text } = comment
  const own = authorId === useWorkspace().me?.membership?.id
  return (
    <>
      <div className={styles.by}>
        <Avatar name={author} color={own ? 1 : undefined} size="xs" aria-hidden />
        <strong className={styles.author}>{author}</strong>
        <time dateTime={createdAt} title={formatDateTime(createdAt)} className={styles.age}>
          {relativeTime(createdAt)}
        </time>
        {version !== null && version !== currentVersion && (
          <Pill size="sm" mono>
            v{version}
          </Pill>
        )}
      </div>
      {anchor?.quote && !parentId && <blockquote className={styles.quote}>{anchor.quote}</blockquote>}
      <p className={styles.text}>
        <LinkedText text={text} />
      </p>
    </>
  )
}
