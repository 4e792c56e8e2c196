/** One screen, as large as there is room for, and where it belongs. */
import type { ShownScreen, Stage04View } from '../../../../main/stages/design/screen-flow/records'
import { OS } from '../../../ui/format'
import { Button, cx, Dialog, InlineAlert } from '../../../ui/kit'
import { OpenDesign } from '../actions'
import type { LoadedStage04 } from '../use-stage04'
import { featureNames, flawOf, flowsWith, gapOf, isInFigma, isPhoneDisplay, unitOf } from '../words'
import styles from './dialogs.module.css'

interface ScreenDialogProps {
  handle: LoadedStage04
  screen: ShownScreen
  thumbnail: string | null
  onClose: () => void
}

export function ScreenDialog({ handle, screen, thumbnail, onClose }: ScreenDialogProps) {
  const { state } = handle
  const { name, purpose, width, height, features, nodeId } = screen
  const gap = gapOf(screen, state.gaps)
  const lack = flawOf(state, screen)
  const flows = flowsWith(screen, state.flows)
  const size = width && height ? `${width} × ${height}` : ''
  return (
    <Dialog
      title={name}
      subtitle={[purpose, size].filter(Boolean).join(' · ') || undefined}
      size="lg"
      className={styles.wide}
      onClose={onClose}
      footer={
        <>
          <OpenDesign handle={handle} />
          <Button variant="primary" onClick={onClose}>
            Done
          </Button>
        </>
      }
    >
      <div className={styles.body}>
        {thumbnail ? (
          // biome-ignore lint/a11y/noNoninteractiveTabindex: what scrolls must be reachable to be scrolled with keys
          <section aria-label="Picture" tabIndex={0} className={styles.picture}>
            <img
              src={thumbnail}
              alt={name}
              className={cx(isPhoneDisplay(screen) && styles.phone)}
              style={{ maxWidth: width ?? undefined }}
            />
          </section>
        ) : (
          <p className={cx(styles.picture, styles.nothing)}>{lack ? lack.long : noPicture(state)}</p>
        )}
        <dl className={styles.facts}>
          <div>
            <dt>Covers:</dt>
            <dd>{featureNames(features, state.features)}</dd>
          </div>
          {flows.length > 0 && (
            <div>
              <dt>In flows:</dt>
              <dd>{flows.map(flow => flow.name).join(' · ')}</dd>
            </div>
          )}
        </dl>
        {thumbnail && lack && <InlineAlert tone="warning">{lack.long}</InlineAlert>}
        {gap && <InlineAlert tone="warning">{gap.note}</InlineAlert>}
        <code className={styles.node}>
          {isInFigma(state) ? 'Figma node' : 'Pen.dev frame'} {nodeId}
        </code>
      </div>
    </Dialog>
  )
}

/** The screen was made on another computer. */
function noPicture(state: Stage04View): string {
  const ran = `the ${OS.device} that ran the stage`
  return isInFigma(state)
    ? `The thumbnail is exported from Figma on ${ran}. Open Figma to see the screen.`
    : `The thumbnail is exported on ${ran}. Open design.pen in Pen.dev to see the ${unitOf(state).unit}.`
}
