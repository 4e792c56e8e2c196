/** The threads of comments on an artifact. Resolved ones are hidden, unless the user asks for them or is writing a reply there. */
import { useMemo, useState } from 'react'
import { Button } from '../../ui/kit'
import { threadsOf } from './threads'
import type { Comments } from './use-comments'

export function useThreads({ comments, replyingTo }: Comments) {
  const [showResolved, setShowResolved] = useState(false)
  const threads = useMemo(() => threadsOf(comments), [comments])
  const resolvedCount = threads.filter(({ root }) => root.resolved).length
  return {
    visible: threads.filter(({ root }) => showResolved || !root.resolved || replyingTo.includes(root.id)),
    /** Shows and hides the resolved threads. Null when there are none. */
    resolvedButton:
      resolvedCount > 0 ? (
        <Button variant="link" onClick={() => setShowResolved(!showResolved)}>
          {showResolved ? 'Hide resolved' : `Show ${resolvedCount} resolved`}
        </Button>
      ) : null,
  }
}
