/** What has been said of an artifact, thread by thread. What is settled stays out of sight until somebody asks for it. */
import { useMemo, useState } from 'react'
import { Button } from '../../ui/kit'
import { threadsOf } from './threads'
import type { Comments } from './use-comments'

export function useThreads({ comments, answered }: Comments) {
  const [showResolved, setShowResolved] = useState(false)
  const threads = useMemo(() => threadsOf(comments), [comments])
  const resolved = threads.filter(({ root }) => root.resolved).length
  return {
    visible: threads.filter(({ root }) => showResolved || !root.resolved || answered.includes(root.id)),
    /** Null while nothing is resolved. */
    resolvedButton:
      resolved > 0 ? (
        <Button variant="link" onClick={() => setShowResolved(!showResolved)}>
          {showResolved ? 'Hide resolved' : `Show ${resolved} resolved`}
        </Button>
      ) : null,
  }
}
