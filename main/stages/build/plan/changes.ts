// Finds out which built features read otherwise now. Since begun phases stay as they are, such a change is new work: it gets an
// id of its own, and can be planned like any other feature.

import { applyPatch, parsePatch, reversePatch } from 'diff'
import { getArtifactDiff } from '../../../session'
import type { Artifact } from '../../../session/records'
import { idOf, uniqueId } from '../../common/text'
import { parseFeatureTexts } from '../../definition'
import { LONGEST } from './fields'
import type { Assumption, BasePlan, BegunPhase, Change, ScopeFeature } from './records'

/** What is known of the plan whose phases the next stage builds. */
export interface HandedOnPlan {
  /** The version of the features document that it was made from. */
  productVersion: number | null
  designVersion: number | null
  /** Its features that weren't in scope. */
  extra: readonly ScopeFeature[]
}

/** What the features document says of each feature, by the feature's name. */
type FeatureTexts = ReadonlyMap<string, string>

/**
 * One change for each built feature, even when its text is the same: the design or the user may ask for something else.
 * `before` and `now` are what the document said when it was planned, and says now. `earlierExtra` are features of the earlier
 * plan that aren't in scope, among them its own changes.
 */
export function changesOf(
  { before, now }: { before: FeatureTexts; now: FeatureTexts },
  scope: readonly ScopeFeature[],
  begun: readonly BegunPhase[],
  earlierExtra: readonly ScopeFeature[],
): Change[] {
  const builtNames = new Set(begun.flatMap(({ features }) => features))
  const formerNames = new Map(begun.flatMap(each => Object.entries(each.formerNames ?? {})))
  const allFeatures = [...scope, ...earlierExtra]
  const takenIds = new Set(allFeatures.map(({ id }) => id))
  return [...builtNames].flatMap((name): Change[] => {
    const feature = allFeatures.find(each => each.name === name)
    const id = feature?.id ?? idOf(name)
    // The earlier plan may have had a change of this feature that isn't built yet.
    const formerName = formerNames.get(name)
    const openChange = earlierExtra.find(
      ({ name: nameOfWork, changes }) =>
        (changes?.id === id || (formerName && changes?.name === formerName)) && !builtNames.has(nameOfWork),
    )
    const textBefore = before.get(formerName ?? name)
    const isChanged = textBefore !== now.get(name)
    if (!openChange && !isChanged && !now.has(name)) return []

    const work = openChange ?? {
      id: uniqueId(`${id}-change`, takenIds),
      name: nameOfChange(name, builtNames),
    }
    takenIds.add(work.id)
    const textBeforeChange = openChange || isChanged ? (textBefore ?? '') : null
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
          ...(formerName && { formerName }),
          before: openChange?.changes?.before ?? textBeforeChange,
          dropped: !now.has(name),
        },
      },
    ]
  })
}

/** "Cart (change)", or "Cart (change 2)" when a first change is built already. */
function nameOfChange(name: string, builtNames: ReadonlySet<string>): string {
  let changeName = `${name} (change)`
  for (let count = 2; builtNames.has(changeName); count++) changeName = `${name} (change ${count})`
  return changeName
}

/** What the features document said in an earlier version. `now` is the text of its current one. */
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
 * Takes a patch back. When it doesn't fit, only the old lines that it has itself are answered, and nothing when there is no
 * patch, because the texts were too large to compare. The agent is then told of too many changes, and judges them.
 */
export function textBefore(now: string, patchText: string): string {
  const [patch] = parsePatch(patchText)
  if (!patch) return ''
  const oldText = applyPatch(now, reversePatch(patch))
  if (oldText !== false) return oldText
  const lines = patch.hunks.flatMap(hunk => hunk.lines)
  return lines.flatMap(line => (/^[ -]/.test(line) ? line.slice(1) : [])).join('\n')
}

/** Ids of the assumptions that certain changes need no work. */
const GRANTED_IDS = {
  changed: 'changes-need-no-work',
  dropped: 'dropped-features-stay',
  design: 'design-needs-no-work',
}

/** Whether the assumption decides that something isn't built. Only a person can confirm such a one. */
export const isGranted = ({ id }: Assumption): boolean => Object.values(GRANTED_IDS).includes(id)

/**
 * Adds the changes to the plan. For those that it has no work for, it gets the assumption that none is needed: the user
 * confirms that, or asks for another plan. `isRedesigned`: the design has changed since the built phases were planned.
 */
export function withChanges(
  plan: BasePlan,
  changes: readonly Change[],
  { isRedesigned = false } = {},
): BasePlan {
  const plannedIds = new Set(plan.phases.flatMap(({ features }) => features))
  // `before` is null for a feature that reads as it did when it was planned: nobody expects work on that.
  const withoutWork = changes.filter(({ id, changes: { before } }) => !plannedIds.has(id) && before !== null)
  const namesOf = (list: readonly Change[]) => list.map(({ changes: { name } }) => name).join(', ')
  const changed = namesOf(withoutWork.filter(({ changes: { dropped } }) => !dropped))
  const dropped = namesOf(withoutWork.filter(change => change.changes.dropped))
  const hasPlannedChange = changes.some(({ id }) => plannedIds.has(id))

  // Those with an empty text are left out below.
  const granted: Assumption[] = [
    {
      id: GRANTED_IDS.design,
      text: isRedesigned && !hasPlannedChange ? 'What was changed in the design needs no more work.' : '',
    },
    { id: GRANTED_IDS.changed, text: changed && `What was changed in ${changed} needs no more work.` },
    { id: GRANTED_IDS.dropped, text: dropped && `What is built of ${dropped} stays in the product.` },
  ]
  return {
    ...plan,
    extra: [...plan.extra, ...changes.filter(({ id }) => plannedIds.has(id))],
    assumptions: [
      // The agent repeats the assumptions of the earlier plan, also these.
      ...plan.assumptions.filter(assumption => !isGranted(assumption)),
      ...granted.flatMap(({ id, text }) => (text ? { id, text: text.slice(0, LONGEST.text) } : [])),
    ],
  }
}
