/** Who is there and on what. */
import { useApi } from '../../ui/data'

export const OVERVIEW_POLL_MS = 20_000

export const useTeamOverview = () =>
  useApi('team.overview', () => window.plovin!.team.overview(), [], { everyMs: OVERVIEW_POLL_MS })
