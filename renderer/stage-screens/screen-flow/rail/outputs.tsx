/** The files that the stage hands on: the design itself, and DESIGN.md. */
import { FileText, PenTool } from 'lucide-react'
import type { Artifact } from '../../../../main/session/records'
import type { Stage04View } from '../../../../main/stages/design/screen-flow/records'
import { counted, OS } from '../../../ui/format'
import { OutputRow, PaneSection } from '../../../ui/kit'
import type { LoadedStage04 } from '../use-stage04'
import { isInFigma, unitOf } from '../words'
import styles from './rail.module.css'

interface OutputsProps {
  handle: LoadedStage04
  /** Shows DESIGN.md. */
  onOpenDocument: () => void
}

export function Outputs({ handle: { state, open }, onOpenDocument }: OutputsProps) {
  // `pen.saved` is compared with false below, so a value that is merely absent brings no note
  // about saving.
  const { screens, mode, artifacts, designMd, pen, unsaved } = state
  const isDesigned = screens.length > 0
  // Used by the row of design.pen. The row of the Figma file leaves the counts out instead, and
  // says only where the design stays.
  const notThereYet = mode === 'import' ? 'Not imported yet' : 'Not drawn yet'
  // Without screens there is nothing to open, and the row gets no handler. `void` drops what
  // `open` returns, as nothing here waits for it.
  const onOpen = isDesigned ? () => void open() : undefined
  return (
    <PaneSection title="Outputs" flush>
      <div className={styles.outputs}>
        {isInFigma(state) ? (
          <OutputRow
            icon={PenTool}
            name="Figma file"
            sub={[isDesigned && countsOf(state), 'the design stays in Figma'].filter(Boolean).join(' · ')}
            onOpen={onOpen}
          />
        ) : (
          <OutputRow
            icon={PenTool}
            name="design.pen"
            sub={isDesigned ? countsOf(state) : notThereYet}
            aside={<Version of={artifacts['design.pen']} />}
            onOpen={onOpen}
          />
        )}
        <OutputRow
          icon={FileText}
          name="DESIGN.md"
          sub={`tokens, components, ${unitOf(state).one} inventory`}
          aside={<Version of={artifacts['DESIGN.md']} />}
          onOpen={designMd ? onOpenDocument : undefined}
        />
      </div>
      {pen.saved === false && (
        <p className={styles.note}>
          Pen.dev hasn’t saved design.pen to the checkout yet — press {OS.shortcut('⌘S')} in Pen.dev. Plovin
          uploads the open document either way.
        </p>
      )}
      {unsaved && isDesigned && (
        <p className={styles.note}>Changed since the last upload — approving saves a new version.</p>
      )}
    </PaneSection>
  )
}

/**
 * Shows nothing until there is a version: a missing artifact and an empty or zero `currentVersion`
 * both give null.
 */
const Version = ({ of: artifact }: { of?: Artifact }) =>
  artifact?.currentVersion ? <span className={styles.version}>v{artifact.currentVersion}</span> : null

/** "12 screens · 3 flows · 8 components" */
function countsOf(view: Stage04View): string {
  const { one, many } = unitOf(view)
  // Screens and flows are counted even when there are none, components only when there are some.
  // The false left in their place is filtered out before joining, so that no separator dangles: 9
  // screens, 3 flows and no components give “9 screens · 3 flows”.
  return [
    counted(view.screens.length, one, many),
    counted(view.flows.length, 'flow'),
    view.components.length > 0 && counted(view.components.length, 'component'),
  ]
    .filter(Boolean)
    .join(' · ')
}
