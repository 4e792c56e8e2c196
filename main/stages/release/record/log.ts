// What the stage writes into a run's log, and reads there. A rollback has no run of its own: its lines stand in that of the live
// release, also when that belongs to an earlier iteration.

import { z } from 'zod'
import { STEP_STATUSES } from '../../../../common/deployments'
import { withoutSecrets } from '../../../core/process'
import type { DeployStepKey, StepLine } from '../../../deploy/records'
import { STEP_META } from '../../../deploy/steps/table'
import type { RunLogChunk } from '../../../session/records'
import { asItIs, type LogLine, line, stamp } from '../../common/log'
import { isObject, parseJson } from '../../common/text'
import type { LoggedEvent, Stage10Event } from '../records'
import { entryIn, keptEntry } from './entry'

export function eventChunk(event: Stage10Event): RunLogChunk {
  // The names in an entry are read on: nothing in them may be changed.
  const written = event.type === 'release' ? { ...event, entry: asItIs(keptEntry(event.entry)) } : event
  return {
    stream: 'system',
    text: `plovin:event ${JSON.stringify(written, withoutSecrets)}`,
    ts: stamp(),
  }
}

const Text = z.string().max(2000)
const Options = z.object({
  postReleaseNotes: z.boolean().optional(),
  runFullValidation: z.boolean().optional(),
  keepOldContainer24h: z.boolean().optional(),
})
const deploymentId = z.string().min(1).max(200)
const Key = z.custom<DeployStepKey>(key => typeof key === 'string' && Object.hasOwn(STEP_META, key))

type Told = Exclude<Stage10Event, { type: 'release' }>

const EVENTS = {
  deploy: z.object({
    type: z.literal('deploy'),
    deploymentId,
    version: Text,
    image: Text,
    mode: z.enum(['deploy', 'redeploy', 'retry', 'rollback']),
    options: Options.nullable(),
  }),
  step: z.object({
    type: z.literal('step'),
    deploymentId,
    key: Key,
    detail: z.string().nullable(),
    status: z.enum(STEP_STATUSES),
    isCut: z.boolean().optional(),
  }),
  canceled: z.object({ type: z.literal('canceled'), deploymentId }),
  sign: z.object({
    type: z.literal('sign'),
    deploymentId,
    device: Text,
    since: z.iso.datetime(),
    over: z.boolean(),
  }),
  undone: z.object({
    type: z.literal('undone'),
    deploymentId,
    undone: z.array(
      z.object({
        kind: z.enum(['proxy', 'alias', 'stack', 'container', 'started', 'dns']),
        name: Text,
        to: Text.nullable(),
        error: z.string().nullable(),
      }),
    ),
  }),
  schedule: z.object({
    type: z.literal('schedule'),
    id: Text,
    at: z.iso.datetime(),
    version: Text,
    options: Options,
  }),
  'schedule-canceled': z.object({ type: z.literal('schedule-canceled'), id: Text, at: z.iso.datetime() }),
  agreed: z.object({ type: z.literal('agreed'), of: Text }),
  'stopped-previous': z.object({ type: z.literal('stopped-previous'), deploymentId, container: Text }),
  'post-validation': z.object({
    type: z.literal('post-validation'),
    deploymentId,
    failed: z.array(Text),
    passed: z.int().min(0),
    total: z.int().min(0),
  }),
} satisfies { [Type in Told['type']]: z.ZodType<Extract<Told, { type: Type }>> }

/** Null: it tells something else, what an application of another version has written, or what nobody should have written. */
export function eventIn({ kind, body, at }: Pick<LogLine, 'kind' | 'body' | 'at'>): LoggedEvent | null {
  const written = kind === 'event' ? parseJson(body) : null
  if (!isObject(written)) return null
  if (written.type === 'release' && typeof written.deploymentId === 'string') {
    const entry = entryIn(written.entry, written.deploymentId)
    return entry && { type: 'release', deploymentId: written.deploymentId, entry, ts: at }
  }
  const type = String(written.type)
  const event = Object.hasOwn(EVENTS, type) ? EVENTS[type as Told['type']].safeParse(written).data : null
  return event ? { ...event, ts: at } : null
}

/** Under which the log of a step stands: several releases may be told of in one run. */
export const stepKey = (key: DeployStepKey, deploymentId: string): string => `prod:${deploymentId}:${key}`

/** The lines must be free of the setup's values already. */
export const stepChunks = (
  key: DeployStepKey,
  deploymentId: string,
  lines: readonly StepLine[],
): RunLogChunk[] => line.terminal(stepKey(key, deploymentId), lines)
