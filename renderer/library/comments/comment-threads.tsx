/** What people have said of one place, thread by thread. */
import { CommentThread, type CommentThreadProps } from './comment-thread'
import type { Thread } from './threads'
import type { CommentedArtifact } from './use-comments'

export interface CommentThreadsProps extends Pick<CommentThreadProps, 'comments' | 'changeRequest'> {
  threads: Thread[]
  artifact: CommentedArtifact
  /** Of the section that they are about. */
  title?: string | null
}

export const CommentThreads = ({ threads, title, artifact, ...commented }: CommentThreadsProps) =>
  threads.map(thread => (
    <CommentThread
      key={thread.root.id}
      thread={thread}
      currentVersion={artifact.currentVersion}
      sectionTitle={title}
      {...commented}
    />
  ))
