/** The left pane: the brief and the user’s own brand, as a form or to be read, and beneath them the run’s log. */
import { Check } from 'lucide-react'
import type { ReactNode } from 'react'
import type { Stage03View } from '../../../../main/stages/design/identity/records'
import { Button, Icon, Pill } from '../../../ui/kit'
import { Pane, PaneBody, PaneHead, RunLog } from '../../common'
import { BrandKitForm } from '../brand/brand-kit-form'
import { BrandKitSummary } from '../brand/brand-kit-summary'
import { kitDraftOf } from '../brand/kit'
import { type Engines, engineName } from '../engines'
import type { NextInputs } from '../use-next-inputs'
import type { LoadedStage03 } from '../use-stage03'
import styles from './brief.module.css'
import { BriefForm } from './brief-form'

/** The id of the heading of the user’s own brand, to scroll there. */
export const KIT_ID = 'identity-kit'

interface BriefPanelProps {
  handle: LoadedStage03
  engines: Engines
  inputs: NextInputs
  /** The label of the button that sends what was edited. */
  sendLabel: string
  editing: boolean
  onEditing: (editing: boolean) => void
  editable: boolean
}

export function BriefPanel({
  handle,
  engines,
  inputs,
  sendLabel,
  editing,
  onEditing,
  editable,
}: BriefPanelProps) {
  const { directions, log, phase, stage, mode, run, engineRun } = handle.state
  const { brief, kit, showKit } = inputs
  // Whether a run has had a brief already, whether it is open as a form, and whether it has changes that no run has had.
  const sent = directions.length > 0 || engineRun !== null
  const form = editing && editable
  // An approved identity has no next run: what was edited waits until there is one.
  const isSettled = phase === 'approved' && !stage.stale
  const changed = sent && !isSettled && (brief.changed || (showKit && kit.changed))

  const titleOf = () => {
    if (showKit) return 'Brief and brand'
    if (sent && !form) return `Brief sent to ${engineName(engines.current)}`
    return `Brief for ${engineName(engines.next)}`
  }
  const title = titleOf()

  const brandPart = (
    <BrandPart
      key="kit"
      handle={handle}
      inputs={inputs}
      engine={engineName(engines.next)}
      form={form}
      isSettled={isSettled}
    />
  )
  const briefPart = (
    <div key="brief" className={styles.part}>
      {form ? (
        <BriefForm draft={brief.value} onDraft={brief.edit} />
      ) : (
        <BriefSummary brief={isSettled ? handle.state.brief : brief.value} />
      )}
    </div>
  )

  return (
    <Pane aria-label="Brief">
      <PaneHead title={title}>
        {editable && sent && phase !== 'not_started' && (
          <Button variant="link" onClick={() => onEditing(!editing)}>
            {editing ? 'Done' : 'Edit'}
          </Button>
        )}
      </PaneHead>
      {/* With a key of its own, each of the two begins at its top, however far the other was scrolled. */}
      <PaneBody key={form ? 'form' : 'summary'} label={form ? undefined : title} className={styles.body}>
        {mode === 'brand_kit' ? [brandPart, briefPart] : [briefPart, brandPart]}
        {changed && (
          <p className={styles.note}>The edited brief is sent with the next run — use “{sendLabel}”.</p>
        )}
        {run && log.length > 0 && (
          <RunLog lines={log} live={handle.state.working !== null} className={styles.log} />
        )}
      </PaneBody>
    </Pane>
  )
}

interface BrandPartProps extends Pick<BriefPanelProps, 'handle' | 'inputs'> {
  /** The name of the agent that generates what the brand lacks. */
  engine: string
  form: boolean
  /** The identity is approved: what it was made from is shown, and not what was edited since. */
  isSettled: boolean
}

/** The user’s own brand, or the question whether they have one. */
function BrandPart({ handle, inputs, engine, form, isSettled }: BrandPartProps) {
  const { kit, showKit, openKit } = inputs
  if (!showKit) {
    if (!form) return null
    return (
      <Button variant="link" className={styles.ask} onClick={openKit}>
        Already have a brand? Add your logo, colors and fonts
      </Button>
    )
  }
  return (
    <section aria-labelledby={KIT_ID} className={styles.part}>
      <h3 id={KIT_ID} className={styles.heading}>
        Your brand
      </h3>
      {form ? (
        <BrandKitForm handle={handle} draft={kit.value} onDraft={kit.edit} engine={engine} />
      ) : (
        <BrandKitSummary kit={isSettled ? kitDraftOf(handle.state.kit) : kit.value} />
      )}
    </section>
  )
}

/** A row of the brief: a label (the key) and its value. */
const Kv = ({ label, children }: { label: string; children: ReactNode }) => (
  <div>
    <dt className={styles.label}>{label}</dt>
    <dd>{children}</dd>
  </div>
)

const INFERRED = <span className={styles.muted}>Inferred from SPEC.md</span>

const BriefSummary = ({ brief }: { brief: Stage03View['brief'] }) => (
  <dl className={styles.facts}>
    <Kv label="Brand name">{brief.brandName}</Kv>
    <Kv label="Category">{brief.category.trim() || INFERRED}</Kv>
    <Kv label="Audience">{brief.audience.trim() || INFERRED}</Kv>
    <Kv label="Tone">
      {brief.tone.length ? (
        <span className={styles.words}>
          {brief.tone.map(word => (
            <Pill key={word}>{word}</Pill>
          ))}
        </span>
      ) : (
        INFERRED
      )}
    </Kv>
    <Kv label="Constraints">
      {brief.constraints.some(constraint => constraint.trim()) ? (
        <ul className={styles.constraints}>
          {brief.constraints.map((constraint, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: they may be alike while they are written
            <li key={index}>
              <Icon icon={Check} size={13} className={styles.check} />
              <span>{constraint}</span>
            </li>
          ))}
        </ul>
      ) : (
        <span className={styles.muted}>None</span>
      )}
    </Kv>
  </dl>
)
