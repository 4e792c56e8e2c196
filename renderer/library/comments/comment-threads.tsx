/** The threads of comments on one place, such as a section of a document. */
import { useDeferredValue } from 'react'
import { CommentThread, type CommentThreadProps } from './comment-thread'
import type { Thread } from './threads'
import type { CommentedArtifact } from './use-comments'

interface CommentThreadsProps extends Pick<CommentThreadProps, 'comments' | 'changeRequest'> {
  threads: Thread[]
  artifact: CommentedArtifact
  /** The title of the section that the threads are about. */
  title?: string | null
}

/** These threads are drawn first. They are more than the tallest window shows. */
const FIRST_THREADS = 12

export const CommentThreads = (props: CommentThreadsProps) =>
  props.threads.length > 0 && <Threads {...props} />

function Threads({ threads, title, artifact, comments, changeRequest }: CommentThreadsProps) {
  // There can be hundreds. Those that are out of sight are drawn when there is time.
  const drawnThreads = useDeferredValue(threads, threads.slice(0, FIRST_THREADS))
  return drawnThreads.map(thread => (
    <CommentThread
      key={thread.root.id}
      thread={thread}
      currentVersion={artifact.currentVersion}
      sectionTitle={title}
      comments={comments}
      changeRequest={changeRequest}
    />
  ))
}
