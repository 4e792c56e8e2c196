/** The list that steps, checks and tasks are told in, with a line in each state, and the panes that it stands in. */
import { useState } from 'react'
import {
  Checkbox,
  KVList,
  List,
  ListRow,
  Pane,
  PaneBody,
  PaneHead,
  PaneSection,
  Panes,
  SIGNS,
  Sign,
  type SignState,
  Terminal,
  TerminalLine,
  ToolChip,
} from '../../ui/kit'
import styles from './work.module.css'

/**
 * The left list has two parts: one row written by hand, which opens and closes, and then one row
 * for each entry of the kit's `SIGNS`. A state added to `SIGNS` therefore gets its row here
 * without a change.
 */
export function Lists() {
  // Starts open, so the terminal line is in view at once. The state is used twice, for `expanded`
  // and for whether the terminal is rendered at all. Both must read the same value, or the row
  // would claim to be open with nothing under it.
  const [open, setOpen] = useState(true)
  // `Object.keys` is typed as plain strings, so the cast is needed to look up `SIGNS[state]` and
  // to pass `state` to Sign. The numbers are index plus one: the first state is 1, and the row
  // above them has no number. A state whose tone is 'ghost' is muted.
  return (
    <Panes className={styles.lists}>
      <Pane>
        <PaneHead title="Deployment steps" />
        <PaneBody flush>
          <List inset={24}>
            <ListRow
              pick={<Checkbox aria-label="Select “Start container on test host”" />}
              sign={<Sign state="failed" />}
              name="Start container on test host"
              detail="Nothing answers on port 3000 inside the container."
              detailTone="danger"
              tool={<ToolChip label="Docker" status="error" />}
              time="2m 31s"
              tone="danger"
              expanded={open}
              onClick={() => setOpen(!open)}
            >
              {open && (
                <Terminal>
                  <TerminalLine tone="error">Nothing answers on port 3000 inside the container.</TerminalLine>
                </Terminal>
              )}
            </ListRow>
            {(Object.keys(SIGNS) as SignState[]).map((state, index) => (
              <ListRow
                key={state}
                sign={<Sign state={state} />}
                number={index + 1}
                name={SIGNS[state].label}
                detail={<code>{state}</code>}
                muted={SIGNS[state].tone === 'ghost'}
              />
            ))}
          </List>
        </PaneBody>
      </Pane>
      <Pane>
        <PaneHead title="Test environment" />
        <PaneBody flush label="Test environment">
          <PaneSection title="Address">
            <KVList
              items={[
                { key: 'Host', value: 'halden-test (10.20.0.12)', mono: true },
                { key: 'Container', value: 'healthy · :20416', mono: true, tone: 'success' },
              ]}
            />
          </PaneSection>
        </PaneBody>
      </Pane>
    </Panes>
  )
}
