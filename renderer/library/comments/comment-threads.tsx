/** What people have said of one place, thread by thread. */
import { useDeferredValue } from 'react'
import { CommentThread, type CommentThreadProps } from './comment-thread'
import type { Thread } from './threads'
import type { CommentedArtifact } from './use-comments'

interface CommentThreadsProps extends Pick<CommentThreadProps, 'comments' | 'changeRequest'> {
  threads: Thread[]
  artifact: CommentedArtifact
  /** The section that the threads are about. */
  title?: string | null
}

/** More than the tallest window shows. */
const FIRST_THREADS = 12

export const CommentThreads = (props: CommentThreadsProps) =>
  props.threads.length > 0 && <Threads {...props} />

function Threads({ threads, title, artifact, ...commented }: CommentThreadsProps) {
  // Nothing waits for hundreds that are out of sight.
  const drawn = useDeferredValue(threads, threads.slice(0, FIRST_THREADS))
  return drawn.map(thread => (
    <CommentThread
      key={thread.root.id}
      thread={thread}
      currentVersion={artifact.currentVersion}
      sectionTitle={title}
      {...commented}
    />
  ))
}
