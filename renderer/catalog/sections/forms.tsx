/** Samples of every form control in its states. */
import { Copy, GitBranch, UserCheck } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { toolIconComponent } from '../../integrations/catalog'
import { Checkbox, Field, Icon, Input, RadioCard, SearchInput, Select, Switch, Textarea } from '../../ui/kit'
import { Row, Spec, Stack } from '../layout'
import styles from './samples.module.css'

/**
 * Shared by the disabled radio card and the disabled switch. Their `checked` is fixed in the
 * markup, so there is no state for a handler to change.
 */
const doNothing = () => {}

/** `focusDemo` puts the keyboard focus into the focus sample as the demo appears. */
export function Forms({ focusDemo }: { focusDemo: boolean }) {
  // Each column is a component with its own state, so typing in one doesn't render the other two
  // again. Only the inputs get `focusDemo`, as the sample that takes the focus is among them.
  return (
    <div className={styles.columns}>
      <Stack>
        <Inputs focusDemo={focusDemo} />
      </Stack>
      <Stack>
        <Pickers />
      </Stack>
      <Stack>
        <Choices />
      </Stack>
    </div>
  )
}

/**
 * Shows a text input in five states. Only the project name is controlled by state; the others keep
 * their own text or have a fixed one.
 */
function Inputs({ focusDemo }: { focusDemo: boolean }) {
  // Changes with each keystroke, since the input shows only what this state holds. Without the
  // `onChange` that writes back, typing would have no effect.
  const [project, setProject] = useState('Clinic Intake')
  // Reaches the input element itself, because focus can't be set through a prop once the input is
  // there. It is `null` until React has put the element into the page.
  const focused = useRef<HTMLInputElement>(null)
  // Keeps the value of the first render: `useRef` ignores its argument later on. If `focusDemo`
  // turns from false to true while the form is shown, the focus stays where the reader has it.
  const focusAtStart = useRef(focusDemo)
  // Runs after the first render is in the page, when the `focused` ref is already filled. The
  // empty dependency list keeps later renders, such as one per typed letter, from pulling the
  // focus back into this input.
  useEffect(() => {
    // The question mark covers an input that isn't there, in which case nothing gets the focus and
    // nothing is thrown.
    if (focusAtStart.current) focused.current?.focus()
  }, [])
  // The workspace ID and the email pass `value` without `onChange`. React accepts that without a
  // warning because one is `readOnly` and the other `disabled`, so keep those flags with the fixed
  // values. The repository uses `defaultValue` instead: it can be edited, and its error stays,
  // being fixed text.
  return (
    <>
      <Spec id="input-normal" stretch>
        <Field label="Workspace name">
          <Input placeholder="Your company" />
        </Field>
      </Spec>
      <Spec id="input-focus" stretch>
        <Field label="Project name" hint="You can rename it later">
          <Input
            ref={focused}
            data-testid="input-focus-control"
            value={project}
            onChange={event => setProject(event.target.value)}
          />
        </Field>
      </Spec>
      <Spec id="input-error" stretch>
        <Field label="Repository" error="This repository already exists">
          <Input mono icon={toolIconComponent('github')} defaultValue="halden/intake" />
        </Field>
      </Spec>
      <Spec id="input-readonly" stretch>
        <Field label="Workspace ID">
          <Input mono readOnly value="wks_7Qm2xV9a" trailing={<Icon icon={Copy} />} />
        </Field>
      </Spec>
      <Spec id="input-disabled" stretch>
        <Field label="Email">
          <Input disabled value="ines@halden.example" />
        </Field>
      </Spec>
    </>
  )
}

/**
 * Shows the controls that pick or search, and a longer text. Only the role is held in state; the
 * branch, the search and the premise start from a `defaultValue` and then look after themselves.
 */
function Pickers() {
  // Holds an option's `value`, not its label: 'builder' shows as "Product builder". A new start
  // value has to be one of the three options.
  const [role, setRole] = useState('builder')
  // The branch options have no `value`, so HTML takes their text as the value, and that is how
  // `defaultValue="main"` finds its option. Changing the words of such an option changes its value
  // too.
  return (
    <>
      <Spec id="select-normal" stretch>
        <Field label="Role">
          <Select value={role} onChange={event => setRole(event.target.value)}>
            <option value="admin">Admin</option>
            <option value="builder">Product builder</option>
            <option value="reviewer">Reviewer</option>
          </Select>
        </Field>
      </Spec>
      <Spec id="select-icon" stretch>
        <Field label="Branch">
          <Select mono icon={GitBranch} defaultValue="main">
            <option>main</option>
            <option>develop</option>
          </Select>
        </Field>
      </Spec>
      <Spec id="select-error" stretch>
        <Field label="Default provider" error="Connect a provider first">
          <Select>
            <option value="">Choose a provider</option>
          </Select>
        </Field>
      </Spec>
      <Spec id="search" stretch>
        <Field label="Repository" hint="Halden Works · 38 repositories">
          <SearchInput placeholder="Search repositories" defaultValue="intake" count="2 matches" />
        </Field>
      </Spec>
      <Spec id="textarea-normal" stretch>
        <Field label="Premise" hint="One or two sentences">
          <Textarea
            rows={3}
            defaultValue="Patients fill in their history before the visit; nurses see what changed."
          />
        </Field>
      </Spec>
    </>
  )
}

/**
 * Checkboxes and switches report differently: a checkbox passes the event, so its handler reads
 * `event.target.checked`, while a switch passes the new value and can take the setter directly.
 * Swapping the two forms would put an event into a boolean state.
 */
function Choices() {
  // Starts true, and `container` below starts false, so that the samples called checked and
  // unchecked begin as their ids say. Both can still be clicked out of that state.
  const [notes, setNotes] = useState(true)
  const [container, setContainer] = useState(false)
  // One value for two cards: each compares it with its own name, so choosing 'custom' clears
  // 'standard' in the same render. Both cards also share the `name` "template", which makes them
  // one group for the browser.
  const [template, setTemplate] = useState('standard')
  // Stays 'approval', since the only other card in the group is disabled with `checked` fixed at
  // false. The `name` "gate" keeps this group apart from the template cards; with a shared name,
  // the browser would let only one of all four be chosen.
  const [gate, setGate] = useState('approval')
  // The captions "on" and "off" are fixed and describe the start values of this state and the
  // next, true and false. They don't follow the switch when it is clicked.
  const [onFailure, setOnFailure] = useState(true)
  const [onSuccess, setOnSuccess] = useState(false)
  return (
    <>
      <Spec id="textarea-error" stretch>
        <Field label="Feedback" error="Say what should change">
          <Textarea rows={2} placeholder="What should the agent do differently?" />
        </Field>
      </Spec>
      <div className={styles.checks}>
        <Spec id="checkbox-checked" stretch>
          <Checkbox
            label="Post release notes"
            checked={notes}
            onChange={event => setNotes(event.target.checked)}
          />
        </Spec>
        <Spec id="checkbox-unchecked" stretch>
          <Checkbox
            label="Keep the old container"
            checked={container}
            onChange={event => setContainer(event.target.checked)}
          />
        </Spec>
        <Spec id="checkbox-indeterminate" stretch>
          <Checkbox label="All repositories" indeterminate checked={false} readOnly />
        </Spec>
        <Spec id="checkbox-disabled" stretch>
          <Checkbox label="Managed by your company" disabled />
        </Spec>
      </div>
      <div role="radiogroup" aria-label="Pipeline template" className={styles.cards}>
        <Spec id="radio-selected" stretch>
          <RadioCard
            name="template"
            title="Standard MVP"
            description="10 stages · 12 tools"
            checked={template === 'standard'}
            onChange={() => setTemplate('standard')}
          />
        </Spec>
        <Spec id="radio-unselected" stretch>
          <RadioCard
            name="template"
            title="Custom"
            description="Choose stages and gates"
            checked={template === 'custom'}
            onChange={() => setTemplate('custom')}
          />
        </Spec>
      </div>
      <div role="radiogroup" aria-label="After this stage" className={styles.cards}>
        <Spec id="radio-icon" stretch>
          <RadioCard
            name="gate"
            marker="circle"
            icon={UserCheck}
            title="Require approval"
            description="Nothing moves on without you"
            checked={gate === 'approval'}
            onChange={() => setGate('approval')}
          />
        </Spec>
        <Spec id="radio-disabled" stretch>
          <RadioCard
            name="gate"
            marker="circle"
            title="Auto-continue"
            description="Not for this stage"
            checked={false}
            disabled
            onChange={doNothing}
          />
        </Spec>
      </div>
      <Row label="Switch">
        <Spec id="switch-on" caption="on">
          <Switch label="Notify on failure" checked={onFailure} onChange={setOnFailure} />
        </Spec>
        <Spec id="switch-off" caption="off">
          <Switch label="Notify on success" checked={onSuccess} onChange={setOnSuccess} />
        </Spec>
        <Spec id="switch-disabled" caption="disabled">
          <Switch label="Required by the workspace" checked disabled onChange={doNothing} />
        </Spec>
      </Row>
    </>
  )
}
