// A service may be older than the application. What it can't do yet is said in plain words, or left out.

import { fail, inIntegrations, ok, type Result, type WayOn } from '../../core/result'

/**
 * Other refusals with this code are about a record that doesn't exist. Services from before `missing` tell the two apart only by
 * how their sentence begins.
 */
export const isMissingRoute = (result: Result<unknown>): boolean =>
  !result.ok &&
  result.error.code === 'not_found' &&
  (result.error.data?.missing === 'route' || result.error.message.startsWith('Route '))

/** Older services say only in their sentence where it can be mended that a stage didn't start. */
export function wayInWords(code: string, message: string): WayOn | undefined {
  if (code === 'integration_unreachable') return inIntegrations()
  return message.startsWith('The pipeline is paused.') ? { open: 'pipeline' } : undefined
}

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

/** For a deletion: what isn't there any more is deleted. An earlier try may have done it, and its answer got lost. */
export async function orGone<T>(deletion: Promise<Result<T>>): Promise<Result<T | null>> {
  const answer = await deletion
  return !answer.ok && answer.error.code === 'not_found' && !isMissingRoute(answer) ? ok(null) : answer
}
