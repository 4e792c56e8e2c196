/** The right pane: facts of Build-plan.md, the assumptions that the user should confirm, and feedback for the next run. */
import type { RefObject } from 'react'
import { LONGEST } from '../../../../common/limits'
import type { CuratedPlan, Stage05View } from '../../../../main/stages/build/plan/records'
import { counted } from '../../../ui/format'
import { Button, Checkbox, type KVItem, KVList, PaneSection, Pill, Textarea } from '../../../ui/kit'
import { NOT_TAKEN, Pane, PaneBody } from '../../common'
import { featureTally } from '../plan'
import type { LoadedStage05 } from '../use-stage05'
import styles from './plan-rail.module.css'

/**
 * The feedback text belongs to the parent: the rail shows `feedback` and reports typing through
 * `onFeedback`, so the words outlast a rail that hides its field.
 */
interface PlanRailProps {
  handle: LoadedStage05
  plan: CuratedPlan
  /**
   * Governs the assumption checkboxes alone; the feedback field goes by `canRegenerate` and by
   * whether a run is working.
   */
  editable: boolean
  feedback: string
  onFeedback: (feedback: string) => void
  /**
   * Lets the parent focus the textarea. It holds null while the feedback section isn't drawn, so a
   * caller has to allow for that.
   */
  feedbackField: RefObject<HTMLTextAreaElement | null>
  canRegenerate: boolean
  onPreview: () => void
}

/**
 * Ticking an assumption changes nothing locally: the opposite of its current `confirmed` goes to
 * `handle.decide`, and the box follows the plan that comes in through the props.
 */
export function PlanRail({
  handle,
  plan,
  editable,
  feedback,
  onFeedback,
  feedbackField,
  canRegenerate,
  onPreview,
}: PlanRailProps) {
  const { state } = handle
  const { assumptions } = plan
  return (
    <Pane aria-label="Plan">
      <PaneBody flush>
        <PaneSection
          title="Build-plan.md"
          aside={
            <>
              <DocumentState state={state} />
              {state.preview !== null && (
                <Button variant="link" onClick={onPreview}>
                  Preview
                </Button>
              )}
            </>
          }
        >
          <KVList items={factsOf(plan, state)} className={styles.facts} />
        </PaneSection>
        <PaneSection title="Assumptions to confirm">
          {assumptions.length > 0 ? (
            <>
              <ul className={styles.assumptions}>
                {assumptions.map(({ id, text, confirmed }) => (
                  <li key={id}>
                    <Checkbox
                      label={text}
                      checked={confirmed}
                      disabled={!editable}
                      onChange={() =>
                        void handle.decide({ kind: 'assumption', assumptionId: id, confirmed: !confirmed })
                      }
                    />
                  </li>
                ))}
              </ul>
              <p className={styles.note}>
                Unconfirmed assumptions are sent back to the LLM with your approval note.
              </p>
            </>
          ) : (
            <p className={styles.none}>The plan takes nothing for granted.</p>
          )}
        </PaneSection>
        {/* A colleague may approve the plan while the user writes: the words are kept for the next change. */}
        {(canRegenerate || feedback.trim()) && (
          <PaneSection title={<label htmlFor="plan-feedback">Feedback for the next run</label>}>
            <Textarea
              ref={feedbackField}
              id="plan-feedback"
              rows={4}
              maxLength={LONGEST.feedback}
              placeholder={exampleOf(plan, state)}
              disabled={state.working !== null}
              value={feedback}
              onChange={event => onFeedback(event.target.value)}
            />
            {!canRegenerate && <p className={styles.note}>{NOT_TAKEN}</p>}
          </PaneSection>
        )}
      </PaneBody>
    </Pane>
  )
}

/**
 * Draws nothing until a Build-plan.md exists. After that it shows the current version with its
 * standing, such as "v2 + edits" or "v2 · draft".
 */
function DocumentState({ state: { buildPlan, unsaved } }: { state: Stage05View }) {
  if (!buildPlan) return null

  // Unsaved edits come before the approval, because the saved version's approval doesn't cover
  // them. The `?.` is needed since TypeScript doesn't carry the null check above into a hoisted
  // function.
  function standing() {
    if (unsaved) return ' + edits'
    return buildPlan?.approval === 'approved' ? ' · approved' : ' · draft'
  }

  return (
    <Pill mono title={unsaved ? 'Approving saves your changes as a new version' : undefined}>
      v{buildPlan.currentVersion}
      {standing()}
    </Pill>
  )
}

/**
 * Facts without a value lose their row: an empty stack joins to an empty string and is dropped
 * below.
 */
function factsOf(plan: CuratedPlan, { features }: Stage05View): KVItem[] {
  const { weeks, phases, team, checkpoints, stack } = plan
  const facts = [
    ['Duration', counted(weeks, 'week')],
    ['Features', featureTally({ phases, features })],
    ['Team', team],
    ['Checkpoints', checkpoints],
    ['Stack', stack.join(' · ')],
  ] as const
  // Returning an empty array from `flatMap` leaves the entry out, so filtering and mapping take
  // one pass.
  return facts.flatMap(([key, value]) => (value ? { key, value } : []))
}

/** An example of feedback that fits this plan, as "e.g. move Reports to phase 2". */
function exampleOf({ phases }: CuratedPlan, { features, begun }: Stage05View): string {
  // Phases that have begun take no more features, so the example mentions open ones only. With
  // phase 1 of three begun, phases 2 and 3 remain, and the last feature of phase 3 is suggested
  // for phase 2.
  const openPhases = phases.filter(phase => !begun.some(({ number }) => number === phase.number))
  // When all phases have begun, or there are none, the example falls back to phase 1.
  const firstOpen = openPhases[0]?.number ?? 1
  // With a single open phase the feature would be moved to where it already is, so no feature is
  // picked and the example becomes "split phase 2 in two". An empty last phase leads there too.
  const lastFeatureId = openPhases.length > 1 ? openPhases.at(-1)?.features.at(-1) : undefined
  const name = features.find(({ id }) => id === lastFeatureId)?.name
  return name ? `e.g. move ${name} to phase ${firstOpen}` : `e.g. split phase ${firstOpen} in two`
}
