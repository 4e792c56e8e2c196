/** How the AI teammates stand, read more often for a moment when the user has given them something. */
import { useCallback, useEffect, useState } from 'react'
import { OVERVIEW_POLL_MS, usePolled } from '../team/common'

/** What the user gives is begun or handed on a moment later. */
const LATER_MS = [2000, 5000, 10_000]

export function useAgenticTeamOverview() {
  const team = usePolled(
    'agenticTeam.overview',
    () => window.plovin!.agenticTeam.overview(),
    OVERVIEW_POLL_MS,
  )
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
