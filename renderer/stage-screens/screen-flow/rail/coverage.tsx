/** How many features the screens cover, and what is missing. */
import { Plus } from 'lucide-react'
import type { Stage04View } from '../../../../main/stages/design/screen-flow/records'
import { InlineAlert, SegmentedProgress, type SegmentState } from '../../../ui/kit'
import { StageActionsGuard } from '../../../ui/session'
import { OnlineButton } from '../../common'
import { designToolOf, missingFlowLabel, nameOf } from '../words'
import styles from './rail.module.css'

/** So many gaps are listed here; the tab of flows has all of them. */
const MOST_GAPS = 3

interface CoverageProps {
  view: Stage04View
  editable: boolean
  /**
   * Offered only while there are gaps to draw: not before the first screen, not for an imported
   * design, and not in the approved phase.
   */
  onGenerateGaps: () => void
}

export function Coverage({ view, editable, onGenerateGaps }: CoverageProps) {
  const { features, gaps, screens, mode, phase, product, featuresDoc } = view
  // Zero has two causes that the text below keeps apart: the feature document lists nothing in
  // scope, or the project has no such document. Zero also holds back the success message, which
  // would otherwise praise the coverage of nothing.
  const total = features.length
  // Before the first screen, gaps are neither listed nor offered for drawing, even if the view has
  // some.
  const isDesigned = screens.length > 0
  // What the view says is covered counts only once there are screens. With 13 features the figure
  // reads “0/13 features need a screen” before that, and “12/13 features covered” when 12 are.
  const covered = isDesigned ? view.covered : 0
  // One gap is enough to mark a feature for review. Gaps are matched by feature, so two gaps of
  // the same feature mark one segment, and there may be more gaps than marked segments.
  const segmentOf = (id: string): SegmentState => {
    if (!isDesigned) return 'pending'
    return gaps.some(({ featureId }) => featureId === id) ? 'review' : 'done'
  }

  return (
    <section aria-label="Feature coverage" className={styles.coverage}>
      {total > 0 ? (
        <>
          <p className={styles.figure}>
            <strong className={styles.covered}>{covered}</strong>
            <span className={styles.total}>/{total}</span>{' '}
            {isDesigned ? 'features covered' : 'features need a screen'}
          </p>
          <SegmentedProgress
            fluid
            segments={features.map(({ id }) => segmentOf(id))}
            titles={features.map(({ name }) => name)}
            label={`${covered} of ${total} features covered`}
          />
        </>
      ) : (
        <p className={styles.quiet}>
          {product
            ? `${featuresDoc} v${product.currentVersion} lists no features in scope, so there is nothing to check the screens against.`
            : `This project has no ${featuresDoc}, so there is no feature list to check the screens against.`}
        </p>
      )}
      {isDesigned && gaps.length > 0 && (
        <InlineAlert tone="warning">
          {gaps.slice(0, MOST_GAPS).map(({ featureId, note }, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: a feature may lack several things
            <p key={index}>
              “{nameOf(featureId, features)}” — {note}
            </p>
          ))}
          {gaps.length > MOST_GAPS && <p>and {gaps.length - MOST_GAPS} more (Flows tab).</p>}
          <p className={styles.advice}>{adviceOn(view)}</p>
        </InlineAlert>
      )}
      {isDesigned && total > 0 && !gaps.length && (
        <InlineAlert tone="success">Every feature in scope has a screen.</InlineAlert>
      )}
      {isDesigned && gaps.length > 0 && mode !== 'import' && phase !== 'approved' && (
        <StageActionsGuard>
          <OnlineButton icon={Plus} disabled={!editable} className={styles.wide} onClick={onGenerateGaps}>
            {missingFlowLabel(gaps)}
          </OnlineButton>
        </StageActionsGuard>
      )}
    </section>
  )
}

/** What can be done about the gaps. */
function adviceOn(view: Stage04View): string {
  // Once an earlier stage has changed, the gaps have to be acknowledged anew.
  if (view.phase === 'approved' && !view.stage.stale) {
    // Needs both the approved phase and a stage that isn’t stale. The phase alone would also call
    // gaps acknowledged that came up later.
    return 'Acknowledged with the approval: the next stages know about them.'
  }
  // Also reached by an approved stage that has gone stale. An import is sent back to its own tool,
  // because the button that has missing flows drawn isn’t offered for it.
  return view.mode === 'import'
    ? `Add them in ${designToolOf(view)} and import again, or acknowledge them on approval.`
    : 'Ask Pen.dev to add them before approving, or acknowledge them on approval.'
}
