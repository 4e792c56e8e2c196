// A service may be older than the application. What it can't do yet is said in plain words, or left out.

import { fail, ok, type Result } from '../../core/result'

/**
 * Whether the service doesn't know the route at all. Other refusals with this code are about a record that doesn't exist.
 * Older services have no `missing`: there, only the beginning of the sentence tells the two apart.
 */
export const isMissingRoute = (result: Result<unknown>): boolean =>
  !result.ok &&
  result.error.code === 'not_found' &&
  (result.error.data?.missing === 'route' || result.error.message.startsWith('Route '))

/** Makes a function that gives a request's missing route this failure. */
const needs =
  (code: string, message: string) =>
  async <T>(pending: Promise<Result<T>>): Promise<Result<T>> => {
    const result = await pending
    return isMissingRoute(result) ? fail(code, message) : result
  }

export const orNoLoops = needs('loop_unsupported', 'The Pipeline API doesn’t run loop pipelines yet.')

export const orNoTemplateSwitch = needs(
  'template_switch_unsupported',
  'The Pipeline API can’t change a project’s pipeline yet.',
)

export const orNoTeam = needs(
  'team_unsupported',
  'This Pipeline API doesn’t have Team yet. Update the API to see where your team is working.',
)

export const orNoVersions = needs(
  'pipeline_file_unsupported',
  'The Pipeline API doesn’t version pipelines in the repository yet.',
)

/**
 * For a deletion: it also counts as done when the record isn't there any more. An earlier try may have deleted it, and its
 * answer got lost.
 */
export async function orGone<T>(deletion: Promise<Result<T>>): Promise<Result<T | null>> {
  const answer = await deletion
  const isGone = !answer.ok && answer.error.code === 'not_found' && !isMissingRoute(answer)
  return isGone ? ok(null) : answer
}
