/** Beside the screens: which features they cover, the tokens that they are drawn with, and the files of the stage. */
import { Pane, PaneBody, PaneHead } from '../../common'
import type { LoadedStage04 } from '../use-stage04'
import { Coverage } from './coverage'
import { Outputs } from './outputs'
import { Tokens } from './tokens'

interface DesignRailProps {
  handle: LoadedStage04
  editable: boolean
  onGenerateGaps: () => void
  /** Shows DESIGN.md. */
  onOpenDocument: () => void
}

export const DesignRail = ({ handle, editable, onGenerateGaps, onOpenDocument }: DesignRailProps) => (
  <Pane aria-label="Design">
    <PaneHead title="Feature coverage" />
    <PaneBody flush label="Coverage, tokens and outputs">
      <Coverage view={handle.state} editable={editable} onGenerateGaps={onGenerateGaps} />
      <Tokens view={handle.state} />
      <Outputs handle={handle} onOpenDocument={onOpenDocument} />
    </PaneBody>
  </Pane>
)
