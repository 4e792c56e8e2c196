/** Asks the agent for one more screen, or one more section of the page. */
import { Sparkles } from 'lucide-react'
import { useId, useState } from 'react'
import type { Failure } from '../../../../main/core/result'
import type { ScreenScope, Stage04View } from '../../../../main/stages/design/screen-flow/records'
import { useDraft } from '../../../ui/data'
import { Checkbox, Field, Input, Pill, Textarea } from '../../../ui/kit'
import { ActionDialog, useStageAgent } from '../../common'
import { unitOf } from '../words'
import styles from './dialogs.module.css'

/** Both in characters. */
const LONGEST_NAME = 80
const LONGEST_PURPOSE = 200

interface AddScreenDialogProps {
  state: Stage04View
  /** Answers why the run couldn’t begin, or null. */
  onStart: (scope: ScreenScope) => Promise<Failure | null>
  onClose: () => void
}

/**
 * Name and purpose are drafts under keys with the project's id, so the text of one project doesn't
 * turn up in another. The chosen features are plain state and start afresh each time the dialog is
 * mounted.
 */
export function AddScreenDialog({ state, onStart, onClose }: AddScreenDialogProps) {
  const agent = useStageAgent()
  const featuresLabelId = useId()
  const { one } = unitOf(state)
  // Used in two ways that differ. Gaps without a screen decide which features are ticked at first,
  // while the “not covered” pill appears for a gap of either sort. So a feature can carry the pill
  // and still start unticked.
  const { gaps } = state
  const [name, setName] = useDraft(`add-screen:${state.projectId}:name`, '')
  const [purpose, setPurpose] = useDraft(`add-screen:${state.projectId}:purpose`, '')
  // The features that no screen shows yet are chosen at first.
  const [featureIds, setFeatureIds] = useState(() =>
    gaps.filter(({ screenId }) => screenId === null).map(({ featureId }) => featureId),
  )
  const whereItGoes = state.mode === 'single_page' ? 'puts it in the page' : 'adds it to the flows'

  // Builds a new array each time, because React wouldn't see a change made inside the old one.
  function toggleFeature(id: string, isChosen: boolean) {
    // A box can only be ticked while its id is absent, so no id gets in twice. With ['a', 'b'],
    // unticking 'a' leaves ['b'], and ticking it again gives ['b', 'a'].
    setFeatureIds(isChosen ? [...featureIds, id] : featureIds.filter(other => other !== id))
  }

  // Runs when the dialog is confirmed, which takes a name that is more than spaces.
  async function add() {
    // Only the name is required: the purpose may be empty, and so may the list of features.
    const refusal = await onStart({
      kind: 'add',
      name: name.trim(),
      purpose: purpose.trim(),
      features: featureIds,
    })
    // The drafts are cleared only once the run has begun. After a refusal they stay, so that the
    // user can try again without typing everything anew.
    if (!refusal) {
      setName('')
      setPurpose('')
    }
    // Passed on so that the dialog learns how it went: null means that the run began.
    return refusal
  }

  return (
    <ActionDialog
      title={`Add ${one}`}
      subtitle={`A new run: ${agent.name} designs the ${one} in Pen.dev and ${whereItGoes}.`}
      labels={[`Design ${one}`, 'Starting…']}
      icon={Sparkles}
      disabled={!name.trim()}
      run={add}
      onClose={onClose}
    >
      <Field label="Name">
        <Input
          autoFocus
          maxLength={LONGEST_NAME}
          placeholder="e.g. Privacy requests"
          value={name}
          onChange={event => setName(event.target.value)}
        />
      </Field>
      <Field label="What it’s for" hint="Optional">
        <Textarea
          rows={2}
          maxLength={LONGEST_PURPOSE}
          placeholder="e.g. Members ask for an export of their data or its deletion, and confirm it."
          className={styles.fixed}
          value={purpose}
          onChange={event => setPurpose(event.target.value)}
        />
      </Field>
      {state.features.length > 0 && (
        // biome-ignore lint/a11y/useSemanticElements: a fieldset has no scroll bar of its own
        <div role="group" aria-labelledby={featuresLabelId} className={styles.group}>
          <span id={featuresLabelId} className={styles.label}>
            Features it covers
          </span>
          <ul className={styles.features}>
            {state.features.map(feature => (
              <li key={feature.id}>
                <Checkbox
                  label={feature.name}
                  checked={featureIds.includes(feature.id)}
                  onChange={({ target }) => toggleFeature(feature.id, target.checked)}
                />
                {gaps.some(({ featureId }) => featureId === feature.id) && (
                  <Pill size="sm" tone="warning">
                    not covered
                  </Pill>
                )}
              </li>
            ))}
          </ul>
        </div>
      )}
    </ActionDialog>
  )
}
