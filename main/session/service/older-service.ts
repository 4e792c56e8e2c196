// A service may be older than the application. What it can't do yet is said in plain words, or left out.

import { fail, type Result } from '../../core/result'

/** Other refusals with this code are about a record that doesn't exist, and never begin like this. */
export const isMissingRoute = (result: Result<unknown>): boolean =>
  !result.ok && result.error.code === 'not_found' && result.error.message.startsWith('Route ')

const needs =
  (code: string, message: string) =>
  async <T>(pending: Promise<Result<T>>): Promise<Result<T>> => {
    const result = await pending
    return isMissingRoute(result) ? fail(code, message) : result
  }

export const canLoop = needs('loop_unsupported', 'The Pipeline API doesn’t run loop pipelines yet.')

export const canSwitchTemplates = needs(
  'template_switch_unsupported',
  'The Pipeline API can’t change a project’s pipeline yet.',
)

export const hasTeam = needs(
  'team_unsupported',
  'This Pipeline API doesn’t have Team yet. Update the API to see where your team is working.',
)

export const canVersionPipelines = needs(
  'pipeline_file_unsupported',
  'The Pipeline API doesn’t version pipelines in the repository yet.',
)
