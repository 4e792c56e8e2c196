/** Chooses the design that is imported: a Pen.dev document of this computer, or what is open in Figma. */
import { CircleCheck, FileUp } from 'lucide-react'
import { useId, useState } from 'react'
import type { ImportOption } from '../../../../main/stages/design/screen-flow/records'
import { ToolBrandIcon, useOpenIntegrations } from '../../../integrations/catalog'
import { OS } from '../../../ui/format'
import { Button, Field, InlineAlert, Input, Pill, RadioCard } from '../../../ui/kit'
import type { LoadedStage04 } from '../use-stage04'
import styles from './import.module.css'
import type { ImportChoice } from './import-choice'

/**
 * Typed as a record over each tool id an ImportOption can have, so a new tool doesn't compile
 * until it has a text here.
 */
const ABOUT: Record<ImportOption['toolId'], string> = {
  pen_dev: `A .pen document on ${OS.thisDevice}. Plovin copies it into the project as design.pen.`,
  figma: 'The file open in Figma’s desktop app, read through its MCP server. The design stays in Figma.',
}
/** In characters. */
const LONGEST_LINK = 600

/**
 * PenField takes the same props, so both work on one choice that the parent owns. onChange always
 * gets a whole choice, never just the changed part.
 */
interface ImportSourceFormProps {
  handle: LoadedStage04
  choice: ImportChoice
  onChange: (choice: ImportChoice) => void
  disabled: boolean
  /** Whether the button that picks a document is the screen’s primary one, until there is a document. */
  lead: boolean
}

/**
 * Holds no copy of the choice. A change spreads the old choice and replaces one field, so
 * switching from Pen.dev to Figma and back keeps both the picked document and the typed link.
 */
export function ImportSourceForm({ handle, choice, onChange, disabled, lead }: ImportSourceFormProps) {
  // Serves as the shared name that makes the cards one radio group, and as the base of the id by
  // which the group finds its label.
  const radioGroup = useId()
  const { sources } = handle.state
  // Undefined when the chosen tool isn't among the sources. Then no card is checked and neither
  // the document field nor the link field appears.
  const chosenSource = sources.find(({ toolId }) => toolId === choice.toolId)
  return (
    <>
      <div role="radiogroup" aria-labelledby={`${radioGroup}-label`} className={styles.sources}>
        <span id={`${radioGroup}-label`} className={styles.label}>
          Import from
        </span>
        {sources.map(option => (
          <RadioCard
            key={option.toolId}
            name={radioGroup}
            title={<SourceName option={option} />}
            description={<AboutSource option={option} />}
            checked={option === chosenSource}
            disabled={disabled}
            onChange={() => onChange({ ...choice, toolId: option.toolId })}
          />
        ))}
      </div>
      {chosenSource?.toolId === 'pen_dev' && (
        <PenField
          handle={handle}
          choice={choice}
          onChange={onChange}
          disabled={disabled}
          lead={lead && chosenSource.ready}
        />
      )}
      {chosenSource?.toolId === 'figma' && (
        <Field
          label="Link to a page or frame"
          hint="Optional"
          note="Open the file in Figma first. Without a link, Plovin imports what’s selected there (or the current page)."
        >
          <Input
            mono
            spellCheck={false}
            maxLength={LONGEST_LINK}
            disabled={disabled}
            placeholder="https://www.figma.com/design/…/Shop?node-id=12-34"
            value={choice.link}
            onChange={event => onChange({ ...choice, link: event.target.value })}
          />
        </Field>
      )}
    </>
  )
}

const SourceName = ({ option: { toolId, name, ready } }: { option: ImportOption }) => (
  <span className={styles.name}>
    <ToolBrandIcon toolId={toolId} size={16} decorative />
    {name}
    {ready && (
      <Pill size="sm" tone="success" icon={CircleCheck}>
        Ready
      </Pill>
    )}
  </span>
)

/**
 * The warning needs both a source that isn't ready and a reason to tell. The card itself can still
 * be chosen then, since only `disabled` blocks it.
 */
function AboutSource({ option: { toolId, ready, reason } }: { option: ImportOption }) {
  const openIntegrations = useOpenIntegrations()
  return (
    <>
      {ABOUT[toolId]}
      {!ready && reason && (
        <span data-tone="warning" className={styles.reason}>
          {reason}{' '}
          <Button
            variant="link"
            onClick={event => {
              // The button stands in the label of a radio button, which a click on it mustn’t choose.
              event.preventDefault()
              openIntegrations(toolId)
            }}
          >
            Set up in Integrations
          </Button>
        </span>
      )}
    </>
  )
}

/**
 * Mounted only while Pen.dev is the chosen source. Switching to another source therefore drops
 * `picking` and `error`, while the picked document survives because it lives in the parent's
 * choice. The form has already narrowed `lead` to a source that is ready, so otherwise the button
 * is secondary, though it still works.
 */
function PenField({ handle, choice, onChange, disabled, lead }: ImportSourceFormProps) {
  const [picking, setPicking] = useState(false)
  const [error, setError] = useState<string | null>(null)
  const { pen } = choice

  // Clears the last error before asking, so an old message doesn't stand beside a new attempt.
  const pick = async () => {
    setPicking(true)
    setError(null)
    const answer = await handle.pickPen()
    setPicking(false)
    // Three outcomes: a refusal shows its message and leaves an earlier document in place, a
    // picked document replaces the earlier one, and null, when the user picked none, changes
    // nothing.
    if (!answer.ok) setError(answer.error.message)
    else if (answer.data) onChange({ ...choice, pen: answer.data })
  }

  // The button is primary only while it leads and there is no document. Once one is picked, it
  // turns secondary and offers to choose another.
  return (
    <div className={styles.document}>
      <span className={styles.label}>Document</span>
      <div className={styles.picked}>
        <Button
          variant={lead && !pen ? 'primary' : 'secondary'}
          icon={FileUp}
          loading={picking}
          disabled={disabled}
          onClick={pick}
        >
          {pen ? 'Choose another…' : 'Choose .pen file…'}
        </Button>
        {pen ? (
          <code title={pen.name} className={styles.file}>
            {pen.name}
          </code>
        ) : (
          <span className={styles.none}>No file chosen</span>
        )}
      </div>
      {error && <InlineAlert tone="danger">{error}</InlineAlert>}
    </div>
  )
}
