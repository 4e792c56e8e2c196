/** The overview of the AI teammates. After the user has changed something, it is read more often for a moment. */
import { useCallback, useEffect, useState } from 'react'
import { OVERVIEW_POLL_MS } from '../team/common'
import { useApi } from '../ui/data'

/** When the overview is read after a change. A teammate takes a moment to begin work, or to hand it on. */
const FOLLOW_MS = [2000, 5000, 10_000]

export function useAgenticTeamOverview() {
  const team = useApi('agenticTeam.overview', () => window.plovin!.agenticTeam.overview(), [], {
    everyMs: OVERVIEW_POLL_MS,
  })
  const { reload } = team
  const [changeCount, setChangeCount] = useState(0)
  useEffect(() => {
    if (!changeCount) return
    reload()
    const timers = FOLLOW_MS.map(ms => setTimeout(reload, ms))
    return () => timers.forEach(clearTimeout)
  }, [changeCount, reload])
  const follow = useCallback(() => setChangeCount(last => last + 1), [])
  return { ...team, follow }
}
