// The iterations of loop projects, and the backlog that feeds them.

import type { BacklogItem, Iteration, Project, RunInputs } from '../records'
import { call, idempotent, path } from './client'
import { orGone, orNoLoops } from './older-service'
import { projectResult } from './project-results'

/** An older service has no loops: then the error says so. */
export const listIterations = (projectId: string) =>
  orNoLoops(call<Iteration[]>('GET', path`/projects/${projectId}/iterations`))

export const updateIteration = (projectId: string, number: number, change: { targetDate?: string | null }) =>
  call<Iteration>('PATCH', path`/projects/${projectId}/iterations/${Math.round(number)}`, {
    targetDate: change?.targetDate ?? null,
  })

/** `force` starts the next iteration though the present one isn't released. */
export function startIteration(projectId: string, { force = false } = {}) {
  const answer = call<Project>('POST', path`/projects/${projectId}/iterations`, { force }, idempotent())
  return projectResult(orNoLoops(answer))
}

export const listBacklog = (projectId: string) =>
  orNoLoops(call<BacklogItem[]>('GET', path`/projects/${projectId}/backlog`))

/** What the first run of the features' stage will be given. */
export const getFeatureInputs = (projectId: string) =>
  call<Required<Pick<RunInputs, 'shipped' | 'built' | 'backlog'>>>(
    'GET',
    path`/projects/${projectId}/feature-inputs`,
  )

export const createBacklogItem = (
  projectId: string,
  input: Partial<Pick<BacklogItem, 'kind' | 'title' | 'description'>>,
) =>
  call<BacklogItem>(
    'POST',
    path`/projects/${projectId}/backlog`,
    {
      kind: input?.kind || 'feature',
      title: trimmed(input?.title),
      description: trimmed(input?.description),
    },
    idempotent(),
  )

export const updateBacklogItem = (
  projectId: string,
  itemId: string,
  change: Partial<Pick<BacklogItem, 'title' | 'description' | 'kind' | 'status' | 'targetIteration'>>,
) => call<BacklogItem>('PATCH', path`/projects/${projectId}/backlog/${itemId}`, change ?? {})

/** An item that is gone already counts as deleted. */
export const deleteBacklogItem = (projectId: string, itemId: string) =>
  orGone(call<null>('DELETE', path`/projects/${projectId}/backlog/${itemId}`))

const trimmed = (text: unknown) => String(text ?? '').trim()
