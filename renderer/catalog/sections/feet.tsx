/** Samples of the foot that stays under a pane or a page: a setting, a way on, a field to write in. */
import { ArrowLeft, ArrowRight, ArrowUp, SkipForward, WandSparkles } from 'lucide-react'
import { useState } from 'react'
import { Button, Foot, Input, SegmentedControl, Switch } from '../../ui/kit'
import { Spec } from '../layout'
import styles from './work.module.css'

/**
 * Each foot is filled through the same few slots: `lead` at the start, `title` and `note` for
 * words, `actions` for buttons, and children for a field to write in. The three samples share no
 * state. The middle one holds none, so only the first and the last change as they are used.
 */
export function Feet() {
  // Feeds both the switch and the title, so the two can't disagree: `true` gives "Fix
  // automatically is on", `false` gives "Fix automatically is off". The setter is passed as it is,
  // which works because Switch hands over the new value and not an event.
  const [fixes, setFixes] = useState(true)
  // Must equal the `value` of one of the control's options, 'answer' or 'ask'. The text field
  // beside it isn't tied to this state: it has a `defaultValue`, so what is typed stays in the
  // input itself and outlives a change of segment.
  const [intent, setIntent] = useState('answer')
  return (
    <Spec id="feet" stretch className={styles.feet}>
      <Foot
        lead={<Switch checked={fixes} onChange={setFixes} label="Fix automatically" />}
        title={`Fix automatically is ${fixes ? 'on' : 'off'}`}
        note="Claude Code fixes what fails, and runs the validation again."
        actions={
          <Button variant="primary" icon={WandSparkles}>
            Fix with Claude Code
          </Button>
        }
      />
      <Foot
        lead={
          <Button variant="ghost" icon={ArrowLeft}>
            Back
          </Button>
        }
        actions={
          <>
            <Button variant="ghost" icon={SkipForward}>
              Skip this step
            </Button>
            <Button variant="primary" iconRight={ArrowRight}>
              Continue
            </Button>
          </>
        }
      />
      <Foot
        lead={
          <SegmentedControl
            size="sm"
            label="What you write"
            value={intent}
            onChange={setIntent}
            options={[
              { value: 'answer', label: 'Answer' },
              { value: 'ask', label: 'Ask' },
            ]}
          />
        }
        note="Agent goes on with VASK-13 using your answer"
      >
        <div className={styles.composer}>
          <Input
            aria-label="Your answer"
            defaultValue="Yes, and with the date. Nurses ask the patient why."
          />
          <Button variant="primary" icon={ArrowUp}>
            Send to agent
          </Button>
        </div>
      </Foot>
    </Spec>
  )
}
