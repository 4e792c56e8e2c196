// The iterations of loop projects, and what waits for the next one.

import { z } from 'zod'
import { BACKLOG_KINDS, BACKLOG_STATUSES } from '../../../common/projects'
import { fail, type Result } from '../../core/result'
import {
  createBacklogItem,
  getProject,
  listBacklog,
  listIterations,
  startIteration,
  updateBacklogItem,
} from '../../session'
import { clip } from '../../team'
import { confirmDestructive } from './confirm'
import { projectId, text } from './fields'
import { type Call, registerAll, tool } from './tool'

/**
 * Registers five tools that pass their parsed arguments on to the session services and return the
 * `Result` they get. Starting an iteration is the one path with two steps: a plain start comes
 * first, and only if that is refused as not shipped, and the caller has set `force`, does
 * `startUnshipped` ask the user and start it by force.
 */
const kind = z.enum(BACKLOG_KINDS).optional()

/** Starts the next iteration although this one isn't in production. That can't be undone, so the user is asked first. */
async function startUnshipped(projectId: string, call: Call): Promise<Result<unknown>> {
  // The project is read when the question opens, so its numbers are current then: in iteration 2
  // the title offers iteration 3, and the detail says that iteration 2 ends. A long name is
  // clipped to keep the title readable.
  const confirmed = await confirmDestructive(
    'start_iteration',
    call,
    () => getProject(projectId),
    ({ name, iteration }) => ({
      title: `Start iteration ${iteration + 1} of “${clip(name, 80)}”?`,
      detail: `Iteration ${iteration} isn’t in production yet. It ends for everybody in the workspace, and can’t be opened again.`,
    }),
  )
  if (!confirmed.ok) return confirmed
  const current = await getProject(projectId)
  // The user agreed to end one particular iteration, and the question may have been open for a
  // while. If they agreed to end iteration 1 and somebody has begun 2 since, a forced start would
  // end 2, which nobody was asked about.
  if (current.ok && current.data.iteration !== confirmed.data.iteration) {
    return fail('conflict', `Iteration ${current.data.iteration} has begun meanwhile.`)
  }
  return startIteration(projectId, { force: true })
}

export const registerBacklogTools = registerAll(
  tool({
    name: 'list_iterations',
    title: 'List iterations',
    description: 'Iterations of a loop project.',
    input: z.object({ projectId }),
    readOnly: true,
    run: ({ projectId }) => listIterations(projectId),
  }),
  tool({
    name: 'start_iteration',
    title: 'Start iteration',
    description: 'Start the next iteration of a loop project.',
    input: z.object({ projectId, force: z.boolean().optional() }),
    async run({ projectId, force }, call) {
      // Tried without force even if the caller passes it, so no question appears when the plain
      // start succeeds. Any other failure goes back as it is; `force` doesn't override it.
      const started = await startIteration(projectId)
      const isEarly = !started.ok && started.error.code === 'iteration_not_shipped'
      return isEarly && force ? startUnshipped(projectId, call) : started
    },
  }),
  tool({
    name: 'list_backlog',
    title: 'List backlog',
    description: 'Backlog items of a loop project.',
    input: z.object({ projectId }),
    readOnly: true,
    run: ({ projectId }) => listBacklog(projectId),
  }),
  tool({
    name: 'create_backlog_item',
    title: 'Create backlog item',
    description: 'Add a feature, bug or chore to the backlog.',
    input: z.object({ projectId, title: text, description: z.string().optional(), kind }),
    run: ({ projectId, ...item }) => createBacklogItem(projectId, item),
  }),
  tool({
    name: 'update_backlog_item',
    title: 'Update backlog item',
    description: 'Change a backlog item’s title, status or target iteration.',
    input: z.object({
      projectId,
      itemId: text,
      title: z.string().optional(),
      description: z.string().optional(),
      kind,
      status: z.enum(BACKLOG_STATUSES).optional(),
      targetIteration: z.int().nullable().optional(),
    }),
    run: ({ projectId, itemId, ...change }) => updateBacklogItem(projectId, itemId, change),
  }),
)
