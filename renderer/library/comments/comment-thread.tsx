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
  /** The version that the reader sees. Comments on other versions say which one they are about. */
  currentVersion: number
  /**
   * Null leaves out the button that sends the comment. A request that is only unavailable for now
   * keeps the button, disabled.
   */
  changeRequest: ChangeRequest | null
  sectionTitle?: string | null
}

/**
 * The state of a thread is that of its root: whether it is resolved, sent or being replied to is
 * read there, and not from the replies. While a reply is being written, the composer takes the
 * place of the actions, so the thread can't be sent or resolved from here until the reply is added
 * or cancelled.
 */
export function CommentThread({
  thread,
  comments,
  currentVersion,
  changeRequest,
  sectionTitle = null,
}: CommentThreadProps) {
  const { root, replies } = thread
  const { resolved, sentAsChangeRequest: isSent } = root
  // The reply takes over the root's anchor and names the root as its parent, so threads are one
  // level deep. The composer closes only when the reply was added. The result also goes back to
  // `CommentComposer`, which empties its draft on true; after a failure the text therefore stays
  // in the open field.
  const reply = async (text: string) => {
    const isAdded = await comments.add({ text, anchor: root.anchor, parentId: root.id })
    if (isAdded) comments.endReply(root)
    return isAdded
  }

  // Whether a reply is being written is kept in `comments.replyingTo`, by root id, and not in this
  // component. The root's id is the draft key as well, so each thread keeps its own unsent reply.
  return (
    <article
      aria-label={`Comment by ${root.author}`}
      className={cx(styles.thread, resolved && styles.resolved)}
    >
      <CommentBody comment={root} currentVersion={currentVersion} />
      {replies.length > 0 && (
        <ul aria-label="Replies" className={styles.replies}>
          {replies.map(comment => (
            <li key={comment.id}>
              <CommentBody comment={comment} currentVersion={currentVersion} />
            </li>
          ))}
        </ul>
      )}
      {(isSent || resolved) && (
        <div className={styles.tags}>
          {isSent && (
            <Pill size="sm" tone="accent">
              {root.runId ? 'Sent as change request · run started' : 'Sent as change request'}
            </Pill>
          )}
          {resolved && <Pill size="sm">Resolved</Pill>}
        </div>
      )}
      {comments.replyingTo.includes(root.id) ? (
        <CommentComposer
          label="Reply"
          draftKey={root.id}
          busy={comments.busy === 'new'}
          onSubmit={reply}
          onCancel={() => comments.endReply(root)}
        />
      ) : (
        <ThreadActions
          thread={thread}
          comments={comments}
          changeRequest={changeRequest}
          sectionTitle={sectionTitle}
        />
      )}
    </article>
  )
}

/**
 * `sectionTitle` is optional for users of `CommentThread`, but its default has turned a missing
 * one into null by the time it gets here. Hence it is required.
 */
type ThreadActionsProps = Omit<CommentThreadProps, 'currentVersion' | 'sectionTitle'> & {
  sectionTitle: string | null
}

function ThreadActions({ thread, comments, changeRequest, sectionTitle }: ThreadActionsProps) {
  const { root } = thread
  const { resolved, sentAsChangeRequest: isSent } = root
  // `busy` is compared with the id of this root, so work on one thread leaves the buttons of the
  // others usable.
  const isBusy = comments.busy === root.id
  // A resolved thread offers neither a reply nor a change request; it has to be reopened first. A
  // thread that was sent can't be sent again, but it can still be replied to. When the request is
  // unavailable, its reason becomes the tooltip of the disabled button.
  return (
    <div className={styles.actions}>
      {comments.canComment && !resolved && (
        <Button
          size="sm"
          variant="ghost"
          icon={Reply}
          disabled={isBusy}
          onClick={() => comments.startReply(root)}
        >
          Reply
        </Button>
      )}
      {changeRequest && comments.canSend && !isSent && !resolved && (
        <Button
          size="sm"
          variant="ghost"
          icon={CornerUpRight}
          disabled={isBusy || changeRequest.unavailable !== null}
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
          disabled={isBusy}
          onClick={() => comments.resolve(root, !resolved)}
        >
          {resolved ? 'Reopen' : 'Resolve'}
        </Button>
      )}
    </div>
  )
}

/**
 * Draws the root and the replies alike; `parentId` tells them apart.
 */
function CommentBody({ comment, currentVersion }: { comment: Comment; currentVersion: number }) {
  const { author, authorId, createdAt, version, anchor, parentId, text } = comment
  // Own comments are told by membership id, as two members may have the same name. The hook stands
  // on the right of `===`, which evaluates both sides, so it runs on every render as React
  // requires.
  const isOwn = authorId === useWorkspace().me?.membership?.id
  // With version 3 on screen, a comment on version 2 gets a "v2" pill; one on version 3 or without
  // a version gets none. Replies carry the same anchor as their root, so the quote is left out for
  // them, or it would be repeated under every reply.
  return (
    <>
      <div className={styles.by}>
        <Avatar name={author} color={isOwn ? 1 : undefined} size="xs" aria-hidden />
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
