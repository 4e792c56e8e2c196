/** What an agent or a check has printed, where the stage’s view doesn’t bring it along. */
import type { Result } from '../../../../main/core/result'
import { useApi } from '../../../ui/data'

/** Loads the lines again whenever the key changes. Null: there is nothing to load. */
export function useStoredLines<Line>(key: string | null, load: () => Promise<Result<readonly Line[]>>) {
  const { data, loading, error } = useApi('stage.output', key !== null && load, [key], {
    failure: 'Couldn’t load the output.',
    keep: false,
  })
  return { lines: data ?? NO_LINES, loading, error }
}

const NO_LINES: readonly never[] = []
