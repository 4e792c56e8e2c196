/** What the stage brings: the logos, the tokens and files that come of them, or what stands in their place. */
import type { Lack } from '../../../../common/who-can'
import type { Deliverable, IdentityTask } from '../../../../main/stages/design/identity/records'
import { Pane, PaneBody, PaneHead } from '../../common'
import { type Engines, engineName } from '../engines'
import type { LoadedStage03 } from '../use-stage03'
import { canRetry, GenerationError } from './generation-error'
import { isOwnLogo, LogoDirections } from './logo-directions'
import { NoImages } from './no-images'
import styles from './output.module.css'
import { OutputEmpty } from './output-empty'
import { Styleguide } from './styleguide'

interface OutputPaneProps {
  handle: LoadedStage03
  engines: Engines & { lacks: readonly Lack[] }
  /** What a generation would do now. */
  task: IdentityTask
  editable: boolean
  /** Nobody here can draw the logos that it would bring. */
  undrawable: boolean
  /** Something else has to be done before a generation can help. */
  held: boolean
  onGenerate: () => void
  onUpload: () => void
  onEditTokens: () => void
  onOpenFile: (file: Deliverable) => void
}

export function OutputPane(props: OutputPaneProps) {
  const { handle, engines, task, editable, undrawable, held } = props
  const { onGenerate, onUpload, onEditTokens, onOpenFile } = props
  const { directions, phase } = handle.state
  const isNew = directions.length === 0
  const own = isNew ? task !== 'directions' : isOwnLogo(directions)
  const title = own ? 'Your logo' : 'Logo directions'
  const undrawn = undrawable && phase !== 'locked' && (
    <NoImages handle={handle} isNew={isNew} leads={held} onUpload={onUpload} />
  )
  const failure = canRetry(handle.state) && !undrawn && (
    <GenerationError handle={handle} leads={held} stacked={isNew} />
  )
  return (
    <Pane aria-label={title}>
      <PaneHead title={title}>
        {!isNew && (
          <p className={styles.about}>
            {own
              ? 'From your brand kit, delivered in full color, mono and inverse.'
              : `${editable ? 'Pick one. ' : ''}The mark is delivered in full color, mono and inverse.`}
          </p>
        )}
      </PaneHead>
      {isNew ? (
        <div className={styles.middle}>
          {undrawn || (
            <OutputEmpty
              handle={handle}
              engines={engines}
              lacks={engines.lacks}
              task={task}
              onGenerate={onGenerate}
              failure={failure}
            />
          )}
        </div>
      ) : (
        <PaneBody flush>
          {(undrawn || failure) && <div className={styles.notice}>{undrawn || failure}</div>}
          <LogoDirections handle={handle} who={engineName(engines.current)} editable={editable} />
          <Styleguide
            handle={handle}
            editable={editable}
            onEditTokens={onEditTokens}
            onOpenFile={onOpenFile}
          />
        </PaneBody>
      )}
    </Pane>
  )
}
