/** Samples of the console, of output rows, and of the floating panels. */
import { Copy, Download, Ellipsis, Eye, FileCode, KeyRound, Maximize2, Trash2 } from 'lucide-react'
import { useState } from 'react'
import {
  Badge,
  Button,
  Card,
  CardTitle,
  LogLine,
  Menu,
  MenuItem,
  MenuLabel,
  MenuSeparator,
  OutputRow,
  Popover,
  Terminal,
  TerminalCursor,
  TerminalLine,
  TerminalMessage,
} from '../../ui/kit'
import { Row, Spec, Stack } from '../layout'
import styles from './samples.module.css'

/**
 * Two sources report to one line of text: the output rows by their file name and the menu through
 * onPick. The components that report don't know of each other; they meet in the state kept here.
 * The terminals in the left column take no part in it.
 */
export function TerminalDemo() {
  // Without a start value this is undefined, which the text below shows as "Nothing picked yet".
  // Each pick replaces the one before, and nothing here sets it back, so the first text returns
  // only when the component is mounted anew.
  const [picked, setPicked] = useState<string>()
  // Opening DESIGN.md makes the last line read "Picked: DESIGN.md". The row still being generated
  // has no onOpen and shows a running badge instead, so it can't be picked. Popover owns its open
  // state and lends it to the trigger as open and toggle; the button has to pass both on, toggle
  // to open the panel and open to keep aria-expanded true to what is shown.
  return (
    <div className={styles.terminals}>
      <Stack>
        <Spec id="terminal" stretch>
          <LiveTerminal />
        </Spec>
        <Spec id="terminal-idle" stretch>
          <Terminal
            dot
            title="Claude Code · session kept for T-014"
            meta="412k tokens · $1.84"
            actions={<Button variant="ghost" size="sm" icon={Maximize2} aria-label="Maximize the terminal" />}
            footer={<div className={styles.composer}>Claude Code</div>}
          >
            <TerminalLine tone="success">✓ Task done: 6 files, +214 −38, waiting for review</TerminalLine>
          </Terminal>
        </Spec>
        <Spec id="terminal-flush" stretch className={styles.framed}>
          <Terminal
            flush
            dot
            title="claude-code · waiting for your answer on VASK-13"
            meta="tokens 186k · $0.84 this task"
          >
            <TerminalLine>● Read src/answers/withdraw.ts</TerminalLine>
            <TerminalMessage author="You" from="you" tag="commented · 24 min ago">
              Nurses have two minutes a patient. The newest change comes first.
            </TerminalMessage>
            <TerminalMessage author="Claude Code" from="agent" tag="noted · no code changes">
              Noted for this task and the next ones: newest first, everywhere.
            </TerminalMessage>
            <TerminalMessage author="Claude Code" from="agent" tone="warn" tag="asks · waiting for you">
              A patient can take an answer back. Should the nurse still see it, struck through?
            </TerminalMessage>
            <TerminalMessage author="Claude Code" from="agent" tone="error" tag="stopped">
              The session ended before the task was done.
            </TerminalMessage>
          </Terminal>
        </Spec>
      </Stack>
      <Stack>
        <Spec id="output-rows" stretch>
          <Card>
            <CardTitle>Outputs</CardTitle>
            <div className={styles.outputs}>
              <OutputRow
                icon={FileCode}
                name="design.pen"
                sub="14 screens · 3 flows · 22 components"
                onOpen={() => setPicked('design.pen')}
              />
              <OutputRow
                name="DESIGN.md"
                sub="Colors, type and components"
                onOpen={() => setPicked('DESIGN.md')}
              />
              <OutputRow name="Build-result.md" sub="Generating" aside={<Badge status="running" />} />
            </div>
          </Card>
        </Spec>
        <Row label="Menu">
          <ArtifactMenu onPick={setPicked} />
          <Popover
            trigger={({ open, toggle }) => (
              <Button
                data-testid="popover-trigger"
                icon={KeyRound}
                aria-haspopup="dialog"
                aria-expanded={open}
                onClick={toggle}
              >
                Popover
              </Button>
            )}
          >
            {() => (
              <p className={styles.popover}>
                The key stays on this computer. Agents get it only while a stage that needs it runs.
              </p>
            )}
          </Popover>
        </Row>
        <p data-testid="menu-picked" className={styles.remark}>
          {picked ? `Picked: ${picked}` : 'Nothing picked yet'}
        </p>
      </Stack>
    </div>
  )
}

/**
 * A fixed transcript: nothing is streamed or timed, and the live prop with the cursor on the last
 * line gives the look of a running session. It shows line tones, log levels and messages side by
 * side, so that their spacing and colours can be compared.
 */
function LiveTerminal() {
  // Some lines are strings in braces because JSX text can't hold a bare > as in => or answer.at >
  // visit.at. The braces also protect the two leading spaces, which JSX would drop if the text
  // were ever moved to a line of its own. The space before the cursor survives because both stand
  // on the same line.
  return (
    <Terminal live title="Claude Code · plovin/stage-06-phase-2" meta="186k tokens · $0.84">
      <TerminalLine>● Read tasks/T-014.md</TerminalLine>
      <TerminalLine>● Write src/visits/history.ts</TerminalLine>
      <TerminalLine tone="success">{'  + export const changedSince = (visit: Visit) =>'}</TerminalLine>
      <TerminalLine tone="success">✓ 41 tests passed in 3.2s</TerminalLine>
      <TerminalLine tone="muted">{'  12k tokens · 2 files'}</TerminalLine>
      <TerminalLine tone="strong">{'  return answers.filter(answer => answer.at > visit.at)'}</TerminalLine>
      <LogLine time="14:07:02" level="INFO">
        Starting the smoke test
      </LogLine>
      <LogLine time="14:07:05" level="WARN">
        No coverage report in coverage/lcov.info
      </LogLine>
      <LogLine time="14:07:09" level="ERROR">
        connect ECONNREFUSED 127.0.0.1:5432
      </LogLine>
      <TerminalMessage author="You" from="you">
        Keep the nurse’s view free of answers that haven’t changed.
      </TerminalMessage>
      <TerminalMessage author="Claude" from="agent">
        Done. Unchanged answers fold into one line.
      </TerminalMessage>
      <TerminalLine tone="info">
        ● Bash(npm test -- history) <TerminalCursor />
      </TerminalLine>
    </Terminal>
  )
}

/**
 * Keeps no state: Menu holds whether it is open, and the choice goes up through onPick. The string
 * reported is the one given to pick, not the label, so "Delete project" arrives as "Delete".
 */
function ArtifactMenu({ onPick }: { onPick: (pick: string) => void }) {
  // Menu calls the trigger function with its state, and the button must wire it up: toggle on
  // click, open in aria-expanded. The popup is announced as a menu here, whereas the popover next
  // to it announces a dialog.
  return (
    <Menu
      align="right"
      trigger={({ open, toggle }) => (
        <Button
          data-testid="menu-trigger"
          variant="ghost"
          icon={Ellipsis}
          aria-haspopup="menu"
          aria-expanded={open}
          onClick={toggle}
        >
          Actions
        </Button>
      )}
    >
      {close => {
        // Takes the name first and returns the handler, so pick('Download') during rendering does
        // nothing but build a function. Calling onPick directly in the attribute would report a
        // choice while rendering, before anyone clicked.
        const pick = (name: string) => () => {
          // Reports before closing, so the choice has reached the parent by the time the menu is
          // asked to close. Should onPick throw, close isn't reached.
          onPick(name)
          // Menu hands close to its child function, and the handler calls it here for whichever
          // entry was picked.
          close()
        }
        // "Copy link" is disabled and has no handler, so it can't report a pick; its title gives
        // the reason. Deleting is set apart by the separator and the danger look, yet in this
        // sample it reports its name like the others and deletes nothing.
        return (
          <>
            <MenuLabel>Artifact</MenuLabel>
            <MenuItem icon={Eye} label="Open review" onClick={pick('Open review')} />
            <MenuItem
              icon={Download}
              label="Download"
              note="PRODUCT.md · v2 · 12 KB"
              onClick={pick('Download')}
            />
            <MenuItem icon={Copy} label="Copy link" title="There is no pull request yet" disabled />
            <MenuSeparator />
            <MenuItem icon={Trash2} label="Delete project" danger onClick={pick('Delete')} />
          </>
        )
      }}
    </Menu>
  )
}
