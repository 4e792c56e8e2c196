/** What an agent or a check has printed, where the stage’s view doesn’t bring it along. */
import type { Result } from '../../../../main/core/result'
import { useApi } from '../../../ui/data'

/** Another key means that there is more to read, or something else. Nothing is asked for without one. */
export function useStoredLines<Line>(key: string | null, load: () => Promise<Result<readonly Line[]>>) {
  const { data, loading, error } = useApi('stage.output', key !== null && load, [key], {
    failure: 'Couldn’t load the output.',
    keep: false,
  })
  return { lines: data ?? NONE, loading, error }
}

const NONE: readonly never[] = []
