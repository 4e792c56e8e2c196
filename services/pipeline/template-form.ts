// What a template must look like, whether it comes from the editor or from a file.

import { z } from 'zod'
import {
  CARRY_OVERS,
  FAILURE_ACTIONS,
  LOOP_TRIGGERS,
  MOST_STAGES,
  PHASE_MAX_ATTEMPTS,
  STAGE_MAX_ATTEMPTS,
} from '../../common/pipelines'
import { GATE_MODES, STAGE_KINDS, STAGE_MODES } from '../../common/stage-kinds'
import { modeOf } from '../../common/stage-modes'
import { isTool } from '../../common/tools'
import type { FileIssue, TemplateInput } from '../../main/session/records'

/**
 * Stage and phase ids have 1 to 80 characters. The fields of a loop that refer to stages are plain
 * strings instead, since `contradictions` looks them up among the stages.
 */
const Id = z.string().min(1).max(80)
/** A text of at most so many letters. */
const text = (letters: number) => z.string().max(letters, `Keep it under ${letters} characters.`)
/**
 * A function and not a fixed text, because the message quotes the refused value.
 */
const unknownKind = ({ input }: { input?: unknown }) =>
  `There is no kind of stage “${input}”. There are ${STAGE_KINDS.join(', ')}.`

/**
 * Only `id` and `kind` are required. `modeOf` runs after the fields are parsed, so it gets a known
 * kind and a mode that is either known or null.
 */
const TemplateStage = z
  .object({
    id: Id,
    kind: z.enum(STAGE_KINDS, { error: unknownKind }),
    name: text(200).default(''),
    artifactName: text(300).default(''),
    tools: z
      .array(z.string().refine(isTool, { error: ({ input }) => `There is no tool “${input}”.` }))
      .default([]),
    gate: z.enum(GATE_MODES).default('approval'),
    maxAttempts: z.int().min(1).max(STAGE_MAX_ATTEMPTS).default(1),
    // A mode that isn't known here, as that of a newer application, counts as none.
    mode: z.enum(STAGE_MODES).nullable().default(null).catch(null),
  })
  .transform(stage => ({ ...stage, mode: modeOf(stage) }))

/**
 * Checks the shape alone: whether the named stages exist can't be told without the list of stages.
 * A phase that says nothing about failure pauses.
 */
const TemplateLoop = z.object({
  reentryStageId: z.string(),
  trigger: z.enum(LOOP_TRIGGERS).default('production_approval'),
  carryOver: z.enum(CARRY_OVERS).default('approved_artifacts'),
  firstIterationStageIds: z.array(z.string()).optional(),
  phases: z
    .array(
      z.object({
        id: Id,
        name: text(200).default(''),
        stageIds: z.array(z.string()).default([]),
        onFailure: z
          .object({
            action: z.enum(FAILURE_ACTIONS),
            returnToStageId: z.string().nullish(),
            maxAttempts: z.int().min(1).max(PHASE_MAX_ATTEMPTS).nullish(),
          })
          .default({ action: 'pause' }),
      }),
    )
    .default([]),
})

/**
 * The order of the steps matters. A name of spaces alone is trimmed first and then refused as
 * empty. A linear template loses its loop before the last step, so a leftover loop with wrong ids
 * does no harm there. Contradictions are looked for only when all fields are valid by themselves.
 */
export const Template = z
  .object({
    name: text(200).trim().min(1, 'Give the template a name.'),
    description: text(2000).trim().default(''),
    isDefault: z.boolean().default(false),
    kind: z.enum(['linear', 'loop']).default('linear'),
    loop: TemplateLoop.nullable().default(null),
    stages: z
      .array(TemplateStage)
      .max(MOST_STAGES, `A template has at most ${MOST_STAGES} stages.`)
      .default([]),
  })
  .transform(template => (template.kind === 'loop' ? template : { ...template, loop: null }))
  .superRefine((template, check) => {
    for (const { field, issue } of contradictions(template)) {
      // `stages.2.id` becomes the path `stages`, `2`, `id`, the same form in which zod tells where
      // a field is wrong.
      check.addIssue({ code: 'custom', path: field.split('.'), message: issue })
    }
  })

/** Parts that are allowed by themselves but don't go together, as a loop that names a stage that isn't there. */
function contradictions(
  template: Pick<TemplateInput, 'kind' | 'loop' | 'stages'>,
): Omit<FileIssue, 'line'>[] {
  const { kind, loop, stages } = template
  const ids = stages.map(({ id }) => id)
  const issues: Omit<FileIssue, 'line'>[] = []

  // `indexOf` finds the first holder of an id, so the later one is reported: ids a, b, a give
  // index 2. Further repetitions show once this one is gone.
  const repeatedIndex = ids.findIndex((id, index) => ids.indexOf(id) !== index)
  if (repeatedIndex >= 0) {
    issues.push({ field: `stages.${repeatedIndex}.id`, issue: 'Two stages have this id.' })
  }
  // The schema lets a loop template through without its loop, as `loop` is null by default.
  if (kind === 'loop' && !loop) issues.push({ field: 'loop', issue: 'The loop is missing.' })
  if (!loop) return issues

  const expectStage = (field: string, id: string | null | undefined) => {
    if (id && !ids.includes(id)) issues.push({ field: `loop.${field}`, issue: `There is no stage “${id}”.` })
  }
  expectStage('reentryStageId', loop.reentryStageId)
  for (const [index, id] of (loop.firstIterationStageIds ?? []).entries()) {
    expectStage(`firstIterationStageIds.${index}`, id)
  }
  for (const [phaseIndex, phase] of loop.phases.entries()) {
    for (const [index, id] of phase.stageIds.entries()) {
      expectStage(`phases.${phaseIndex}.stageIds.${index}`, id)
    }

    const target = phase.onFailure.returnToStageId
    expectStage(`phases.${phaseIndex}.onFailure.returnToStageId`, target)
    // The phase begins at its earliest stage in the template's order, whatever the order of
    // `stageIds`. With stages a, b, c, d and a phase of d and c that is index 2: returning to b
    // (1) is fine, to c (2) is not. An unknown target has index -1 and is reported only by
    // `expectStage`.
    const firstOfPhase = ids.findIndex(id => phase.stageIds.includes(id))
    if (target && firstOfPhase >= 0 && ids.indexOf(target) >= firstOfPhase) {
      issues.push({
        field: `loop.phases.${phaseIndex}.onFailure.returnToStageId`,
        issue: 'A phase can only return to a stage before it.',
      })
    }
  }
  return issues
}
