// What is built stays as it is, so what was changed of it afterwards is new work: with an id of its own, it can be planned
// like any other feature.

import { applyPatch, parsePatch, reversePatch } from 'diff'
import { getArtifactDiff } from '../../../session'
import type { Artifact } from '../../../session/records'
import { idOf, uniqueId } from '../../common/text'
import { parseFeatureTexts } from '../../definition'
import { LONGEST } from './fields'
import type { Assumption, BasePlan, BegunPhase, Change, ScopeFeature } from './records'

/** The plan whose phases the next stage builds. */
export interface HandedOnPlan {
  /** The version of the features document. */
  productVersion: number | null
  designVersion: number | null
  extra: readonly ScopeFeature[]
}

/** By the features' names. */
type FeatureTexts = ReadonlyMap<string, string>

/**
 * One for each built feature: also where its text is the same, the design or the user may ask for something else. `known`:
 * features of the plan before that aren't in scope, with the changes that it had work for.
 */
export function changesOf(
  { before, now }: { before: FeatureTexts; now: FeatureTexts },
  scope: readonly ScopeFeature[],
  begun: readonly BegunPhase[],
  known: readonly ScopeFeature[],
): Change[] {
  const built = new Set(begun.flatMap(({ features }) => features))
  const ids = new Set([...scope, ...known].map(({ id }) => id))
  return [...built].flatMap((name): Change[] => {
    const feature = [...scope, ...known].find(each => each.name === name)
    const id = feature?.id ?? idOf(name)
    // The text may have stayed since that was planned, and the change is still to be built.
    const open = known.find(each => each.changes?.id === id && !built.has(each.name))
    const isChanged = before.get(name) !== now.get(name)
    if (!open && !isChanged && !now.has(name)) return []
    let count = 1
    const nameOfWork = () => `${name} (change${count > 1 ? ` ${count}` : ''})`
    while (built.has(nameOfWork())) count++
    const work = open ?? { id: uniqueId(`${id}-change`, ids), name: nameOfWork() }
    ids.add(work.id)
    return [
      {
        id: work.id,
        name: work.name,
        effort: null,
        description: feature?.description ?? null,
        priority: feature?.priority ?? null,
        changes: {
          id,
          name,
          before: open?.changes?.before ?? (open || isChanged ? (before.get(name) ?? '') : null),
          dropped: !now.has(name),
        },
      },
    ]
  })
}

/** What the features document said in a version that was replaced since. */
export async function textsAt(
  { id, fileName, currentVersion }: Artifact,
  version: number,
  now: string,
): Promise<FeatureTexts> {
  if (version >= currentVersion) return parseFeatureTexts(now)
  const diff = await getArtifactDiff(id, version, currentVersion)
  if (!diff.ok) throw new Error(`Couldn’t read ${fileName} v${version}: ${diff.error.message}`)
  return parseFeatureTexts(textBefore(now, diff.data.patch))
}

/**
 * A patch that doesn't fit gives only its own text, and none at all, as of texts that are too large to be compared, nothing: who plans
 * then sees too many changes, and judges them.
 */
export function textBefore(now: string, text: string): string {
  const [patch] = parsePatch(text)
  if (!patch) return ''
  const before = applyPatch(now, reversePatch(patch))
  if (before !== false) return before
  const lines = patch.hunks.flatMap(hunk => hunk.lines)
  return lines.flatMap(line => (/^[ -]/.test(line) ? line.slice(1) : [])).join('\n')
}

const GRANTED_IDS = {
  changed: 'changes-need-no-work',
  dropped: 'dropped-features-stay',
  design: 'design-needs-no-work',
}

/** An assumption that decides what isn't built, so that only a person can make it. */
export const isGranted = ({ id }: Assumption): boolean => Object.values(GRANTED_IDS).includes(id)

/** For what the plan has no work, it takes for granted that none is needed: the user confirms it, or asks for another plan. */
export function withChanges(plan: BasePlan, changes: readonly Change[], isRedesigned = false): BasePlan {
  const planned = new Set(plan.phases.flatMap(({ features }) => features))
  const namesOf = (dropped: boolean) =>
    changes
      .filter(
        ({ id, changes: { before, ...each } }) =>
          !planned.has(id) && before !== null && each.dropped === dropped,
      )
      .map(({ changes }) => changes.name)
      .join(', ')
  const changed = namesOf(false)
  const dropped = namesOf(true)
  const isBuiltAnew = changes.some(({ id }) => planned.has(id))
  const granted: Assumption[] = [
    {
      id: GRANTED_IDS.design,
      text: isRedesigned && !isBuiltAnew ? 'What was changed in the design needs no more work.' : '',
    },
    { id: GRANTED_IDS.changed, text: changed && `What was changed in ${changed} needs no more work.` },
    { id: GRANTED_IDS.dropped, text: dropped && `What is built of ${dropped} stays in the product.` },
  ]
  return {
    ...plan,
    extra: [...plan.extra, ...changes.filter(({ id }) => planned.has(id))],
    assumptions: [
      // The agent repeats those of the plan before.
      ...plan.assumptions.filter(assumption => !isGranted(assumption)),
      ...granted.flatMap(({ id, text }) => (text ? { id, text: text.slice(0, LONGEST.text) } : [])),
    ],
  }
}
