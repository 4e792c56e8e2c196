/** Shows one screen as large as there is room for, with the features and flows that it belongs to. */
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
  /** What the screen doesn’t show of a feature. */
  const gap = gapOf(screen, state.gaps)
  /** Why the frame itself can’t be taken for finished, as when nothing is drawn in it. */
  const flaw = flawOf(state, screen)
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
          <p className={cx(styles.picture, styles.nothing)}>{flaw ? flaw.long : whyNoPicture(state)}</p>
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
        {thumbnail && flaw && <InlineAlert tone="warning">{flaw.long}</InlineAlert>}
        {gap && <InlineAlert tone="warning">{gap.note}</InlineAlert>}
        <code className={styles.node}>
          {isInFigma(state) ? 'Figma node' : 'Pen.dev frame'} {nodeId}
        </code>
      </div>
    </Dialog>
  )
}

/** Said of a sound screen whose picture hasn’t come here from the computer that exported it. */
function whyNoPicture(state: Stage04View): string {
  const otherDevice = `the ${OS.device} that ran the stage`
  return isInFigma(state)
    ? `The thumbnail is exported from Figma on ${otherDevice}. Open Figma to see the screen.`
    : `The thumbnail is exported on ${otherDevice}. Open design.pen in Pen.dev to see the ${unitOf(state).one}.`
}
