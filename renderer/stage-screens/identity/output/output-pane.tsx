/** The right pane: the logos with their tokens and files, or what is said while there are none. */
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
  /** Nobody here can draw the logos that a generation would need. */
  lacksImages: boolean
  /** Whether the notice of what failed or is missing has the screen’s primary button. */
  noticeLeads: boolean
  onGenerate: () => void
  onUpload: () => void
  onEditTokens: () => void
  onOpenFile: (file: Deliverable) => void
}

export function OutputPane(props: OutputPaneProps) {
  const { handle, engines, task, editable, lacksImages, noticeLeads } = props
  const { onGenerate, onUpload, onEditTokens, onOpenFile } = props
  const { directions, phase } = handle.state
  const isNew = directions.length === 0

  // Whether it is the user’s own logo that is shown, or will be.
  const showsOwnLogo = isNew ? task !== 'directions' : isOwnLogo(directions)
  const title = showsOwnLogo ? 'Your logo' : 'Logo directions'

  const imagesNotice = lacksImages && phase !== 'locked' && (
    <NoImages handle={handle} isNew={isNew} leads={noticeLeads} onUpload={onUpload} />
  )
  const failureNotice = canRetry(handle.state) && !imagesNotice && (
    <GenerationError handle={handle} leads={noticeLeads} stacked={isNew} />
  )

  return (
    <Pane aria-label={title}>
      <PaneHead title={title}>
        {!isNew && (
          <p className={styles.about}>
            {showsOwnLogo
              ? 'From your brand kit, delivered in full color, mono and inverse.'
              : `${editable ? 'Pick one. ' : ''}The mark is delivered in full color, mono and inverse.`}
          </p>
        )}
      </PaneHead>
      {isNew ? (
        <div className={styles.middle}>
          {imagesNotice || (
            <OutputEmpty
              handle={handle}
              engines={engines}
              lacks={engines.lacks}
              task={task}
              onGenerate={onGenerate}
              failure={failureNotice}
            />
          )}
        </div>
      ) : (
        <PaneBody flush>
          {(imagesNotice || failureNotice) && (
            <div className={styles.notice}>{imagesNotice || failureNotice}</div>
          )}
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
