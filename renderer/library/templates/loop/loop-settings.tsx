/** The settings of a loop: where and when the next iteration begins, and which stages run in the first one only. */

import { useId } from 'react'
import { LOOP_TRIGGERS } from '../../../../common/pipelines'
import type { LoopTrigger } from '../../../../main/session/records'
import { triggerLabel } from '../../../projects/template-model'
import { Field, Select } from '../../../ui/kit'
import type { LoopSettingsProps } from './first-iteration-picker'
import { FirstIterationPicker } from './first-iteration-picker'
import styles from './loop-settings.module.css'
import { StageSelect } from './stage-select'

/**
 * Turns the settings of a loop into controlled fields and reports a change as a patch that holds
 * just the changed key, so the parent has to merge it into the loop. Nothing is kept here: the
 * values shown come from `loop`, and a pick becomes visible once the parent passes the changed
 * loop back down. Any stage of the template can be the one to re-enter at, which is why the full
 * list serves both as the options and as the source of their numbers.
 */
export function LoopSettingsFields({ stages, loop, editable, onChange }: LoopSettingsProps) {
  // One stem for the ids in this form: the heading that names the section, and the picker that its
  // field's label points to. Two forms on one page therefore don't share ids.
  const id = useId()
  return (
    <section aria-labelledby={`${id}-title`} className={styles.section}>
      <header>
        <h3 id={`${id}-title`} className={styles.title}>
          Loop settings
        </h3>
        <p className={styles.caption}>
          Only for loop templates · decides how one iteration hands over to the next
        </p>
      </header>
      <div className={styles.fields}>
        <Field label="Re-enters at">
          <StageSelect
            options={stages}
            stages={stages}
            value={loop.reentryStageId}
            disabled={!editable}
            onPick={reentryStageId => onChange({ reentryStageId })}
          />
        </Field>
        <Field label="Next iteration starts">
          <Select
            title={triggerLabel(loop.trigger, stages)}
            value={loop.trigger}
            disabled={!editable}
            onChange={event => onChange({ trigger: event.target.value as LoopTrigger })}
          >
            {LOOP_TRIGGERS.map(trigger => (
              <option key={trigger} value={trigger}>
                {triggerLabel(trigger, stages)}
              </option>
            ))}
          </Select>
        </Field>
        <Field label="First iteration only" htmlFor={`${id}-first`}>
          <FirstIterationPicker
            id={`${id}-first`}
            stages={stages}
            loop={loop}
            editable={editable}
            onChange={onChange}
          />
        </Field>
      </div>
    </section>
  )
}
