// Writes the stage's events into a run's log, and reads them there. A rollback has no run of its own, so its events stand in the log of the
// live release, which may belong to an earlier iteration.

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
  // An entry is used again later, so masking secrets must not change the names in it.
  const writtenEvent = event.type === 'release' ? { ...event, entry: asItIs(keptEntry(event.entry)) } : event
  return {
    stream: 'system',
    text: `plovin:event ${JSON.stringify(writtenEvent, withoutSecrets)}`,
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

/** All events but the one with a whole entry, which has a file of its own. */
type SmallEvent = Exclude<Stage10Event, { type: 'release' }>

/** The form of each event in the log. What it tells is said at `Stage10Event`. */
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
} satisfies { [Type in SmallEvent['type']]: z.ZodType<Extract<SmallEvent, { type: Type }>> }

/** Null: the line is no event, or none that this version of the application knows, or one with fields that it can't have. */
export function eventIn({ kind, body, at }: Pick<LogLine, 'kind' | 'body' | 'at'>): LoggedEvent | null {
  const parsed = kind === 'event' ? parseJson(body) : null
  if (!isObject(parsed)) return null
  if (parsed.type === 'release' && typeof parsed.deploymentId === 'string') {
    const entry = entryIn(parsed.entry, parsed.deploymentId)
    return entry && { type: 'release', deploymentId: parsed.deploymentId, entry, ts: at }
  }
  const type = String(parsed.type)
  const event = Object.hasOwn(EVENTS, type) ? EVENTS[type as SmallEvent['type']].safeParse(parsed).data : null
  return event ? { ...event, ts: at } : null
}

/** The key that marks a step's output in a log. Several releases may stand in one log, so it names the deployment. */
export const stepKey = (key: DeployStepKey, deploymentId: string): string => `prod:${deploymentId}:${key}`

/** A step's output for the log. Secrets must have been masked in `lines` already. */
export const stepChunks = (
  key: DeployStepKey,
  deploymentId: string,
  lines: readonly StepLine[],
): RunLogChunk[] => line.terminal(stepKey(key, deploymentId), lines)
