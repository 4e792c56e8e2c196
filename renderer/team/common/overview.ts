/** The team's overview: who is there, and what each member works on. */
import { useApi } from '../../ui/data'

export const OVERVIEW_POLL_MS = 20_000

export const useTeamOverview = () =>
  useApi('team.overview', () => window.plovin!.team.overview(), [], { everyMs: OVERVIEW_POLL_MS })
