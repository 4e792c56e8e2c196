/** The left pane: what the feature list is generated from, and the fields in which the user instructs the agent. */
import { ArrowUpRight, FileCheck, FileClock } from 'lucide-react'
import type { RefObject } from 'react'
import { useNavigate } from 'react-router'
import { LONGEST } from '../../../../common/limits'
import type { BacklogItem } from '../../../../main/session/records'
import type { Stage02Inputs, Stage02View } from '../../../../main/stages/definition/features/records'
import { useMemberName } from '../../../projects/pipeline/stages/members'
import { formatDate, pad2 } from '../../../ui/format'
import { Field, Icon, Input, KVList, Pill, Textarea } from '../../../ui/kit'
import {
  defaultModelLabel,
  NOT_TAKEN,
  Pane,
  PaneBody,
  PaneHead,
  stageModel,
  useNeighbours,
  useStageAgent,
} from '../../common'
import styles from './inputs-panel.module.css'
import { ShippedList } from './shipped-list'

/** The longest target release that can be typed, in characters. */
const LONGEST_RELEASE = 80

/**
 * Partial on purpose of lookup: a kind without an entry gives undefined, and the pill below falls
 * back to `neutral`.
 */
const BACKLOG_TONE: Partial<Record<BacklogItem['kind'], 'accent' | 'neutral' | 'danger'>> = {
  feature: 'accent',
  feedback: 'neutral',
  incident: 'danger',
}

/**
 * The panel keeps no state of its own. `draft` and `feedback` belong to the parent, and each
 * keystroke goes up through the callbacks.
 */
interface InputsPanelProps {
  state: Stage02View
  draft: Stage02Inputs
  /**
   * Takes the complete draft, not a patch. Each field therefore spreads `draft` before setting its
   * own key; otherwise the other inputs would be lost.
   */
  onDraft: (draft: Stage02Inputs) => void
  feedback: string
  onFeedback: (feedback: string) => void
  /**
   * Lets the parent reach the feedback textarea. Its `current` is null as long as that field isn’t
   * rendered, so check it before focusing.
   */
  feedbackField: RefObject<HTMLTextAreaElement | null>
  /**
   * When false, the target release turns into plain text and the instructions are disabled. The
   * feedback field is disabled by it only while `canRegenerate` holds.
   */
  editable: boolean
  /**
   * Decides whether the feedback field is offered. If it turns false while the field holds more
   * than white space, the field stays, remains editable, and its note changes to `NOT_TAKEN`.
   */
  canRegenerate: boolean
}

/**
 * The two feature lists need both an iteration and at least one entry, which also spares
 * `ShippedList` an empty array. The backlog depends on its own length alone and can appear without
 * an iteration.
 */
export function InputsPanel({
  state,
  draft,
  onDraft,
  feedback,
  onFeedback,
  feedbackField,
  editable,
  canRegenerate,
}: InputsPanelProps) {
  const { iteration, shipped, built, backlog, working, checkout } = state
  const agent = useStageAgent()
  // Null means that no model name is known here. The row then shows the muted default label, and
  // the monospaced style is dropped with it.
  const model = stageModel(agent, state.model, working !== null)
  // Used as placeholder while the panel is editable; otherwise the placeholder is “None”. For
  // iteration 2 it begins “What should iteration 2 add?”.
  const hint =
    iteration === null
      ? 'Optional — e.g. “Prefer fewer, deeper features.”'
      : `What should iteration ${iteration} add? e.g. “Team workspaces and CSV export.”`
  return (
    <Pane aria-label="Inputs">
      <PaneHead title="Inputs" />
      <PaneBody className={styles.body}>
        <SpecCard state={state} />
        <KVList
          items={[
            { key: 'Prioritization', value: draft.prioritization },
            {
              key: 'Target release',
              value: editable ? (
                <Input
                  aria-label="Target release"
                  placeholder="v1 · 12 weeks"
                  maxLength={LONGEST_RELEASE}
                  className={styles.release}
                  value={draft.targetRelease}
                  onChange={event => onDraft({ ...draft, targetRelease: event.target.value })}
                />
              ) : (
                draft.targetRelease
              ),
            },
            {
              key: 'Model',
              value: model ?? <span className={styles.muted}>{defaultModelLabel(agent)}</span>,
              mono: model !== null,
            },
            { key: 'Runs in', value: checkout ?? '—', mono: checkout !== null },
          ]}
        />
        {iteration !== null && shipped.length > 0 && <ShippedList shipped={shipped} />}
        {iteration !== null && built.length > 0 && <ShippedList shipped={built} isWaiting />}
        {backlog.length > 0 && (
          <section aria-labelledby="iteration-backlog">
            <h3 id="iteration-backlog" className={styles.label}>
              Backlog for this iteration
            </h3>
            <ul>
              {backlog.map(({ id, kind, title, description }) => (
                <li key={id} className={styles.item}>
                  <span title={description ?? title} className={styles.cut}>
                    {title}
                  </span>
                  <Pill size="sm" tone={BACKLOG_TONE[kind] ?? 'neutral'}>
                    {kind}
                  </Pill>
                </li>
              ))}
            </ul>
          </section>
        )}
        <Field label="Instructions for this run">
          <Textarea
            rows={4}
            maxLength={LONGEST.feedback}
            placeholder={editable ? hint : 'None'}
            disabled={!editable}
            value={draft.instructions}
            onChange={event => onDraft({ ...draft, instructions: event.target.value })}
          />
        </Field>
        {/* A colleague may approve the list while the user writes: the words are kept for the next change. */}
        {(canRegenerate || feedback.trim()) && (
          <div>
            <Field label="Feedback for the next run">
              <Textarea
                ref={feedbackField}
                rows={4}
                maxLength={LONGEST.feedback}
                placeholder="e.g. Merge “Email open tracking” into the engagement score."
                disabled={canRegenerate && !editable}
                value={feedback}
                onChange={event => onFeedback(event.target.value)}
              />
            </Field>
            <p className={styles.note}>
              {canRegenerate
                ? 'Sent with “Regenerate with feedback”. Your include/exclude choices are kept.'
                : NOT_TAKEN}
            </p>
          </div>
        )}
      </PaneBody>
    </Pane>
  )
}

/** Names the SPEC that the features come from, and opens its stage. */
function SpecCard({ state: { spec, specApproval } }: { state: Stage02View }) {
  // The three hooks run before the early return for a missing SPEC, because React needs the same
  // hooks in the same order on each render.
  const navigate = useNavigate()
  const { premise } = useNeighbours()
  // Looked up whenever an approval record exists, even if the current SPEC isn’t approved. The
  // name is used only once `approvedAt` is set.
  const approver = useMemberName(specApproval?.by)
  if (!spec) return null
  // An approval record alone doesn’t count: the SPEC itself must stand at `approved`. This one
  // value drives the tone, the icon and the wording, so the three can’t contradict each other.
  const approvedAt = spec.approval === 'approved' ? specApproval?.at : null
  // Null when there is no premise stage. The card then has no tooltip, its text names no stage,
  // and the click handler does nothing.
  const stage = premise === null ? null : pad2(premise)

  function approvalState() {
    if (approvedAt) {
      // Takes the part before the first space, so “First Last” becomes “by First”. Without a known
      // name the phrase is left out and the date follows directly.
      const by = approver ? ` by ${approver.split(' ')[0]}` : ''
      return `Approved${by} · ${formatDate(approvedAt)}`
    }
    return stage ? `Waiting for approval in stage ${stage}` : 'Waiting for approval'
  }

  // The label shows the padded stage number, but the route is built from the raw `premise`. Keep
  // the two apart when changing either.
  return (
    <button
      type="button"
      data-tone={approvedAt ? 'success' : 'warning'}
      title={stage ? `Open stage ${stage}` : undefined}
      className={styles.spec}
      onClick={() => premise !== null && navigate(`/pipeline/stage/${premise}`)}
    >
      <Icon icon={approvedAt ? FileCheck : FileClock} size={16} className={styles.specIcon} />
      <span className={styles.specWords}>
        <strong>SPEC.md · v{spec.currentVersion}</strong>
        <span className={styles.specState}>{approvalState()}</span>
      </span>
      <Icon icon={ArrowUpRight} />
    </button>
  )
}
