/** How the AI teammates stand, read more often for a moment when the user has given them something. */
import { useCallback, useEffect, useState } from 'react'
import { OVERVIEW_POLL_MS } from '../team/common'
import { useApi } from '../ui/data'

/** What the user gives is begun or handed on a moment later. */
const LATER_MS = [2000, 5000, 10_000]

export function useAgenticTeamOverview() {
  const team = useApi('agenticTeam.overview', () => window.plovin!.agenticTeam.overview(), [], {
    everyMs: OVERVIEW_POLL_MS,
  })
  const { reload } = team
  const [given, setGiven] = useState(0)
  useEffect(() => {
    if (!given) return
    reload()
    const timers = LATER_MS.map(ms => setTimeout(reload, ms))
    return () => timers.forEach(clearTimeout)
  }, [given, reload])
  const follow = useCallback(() => setGiven(last => last + 1), [])
  return { ...team, follow }
}
