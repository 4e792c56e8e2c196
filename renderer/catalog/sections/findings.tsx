/** What a stage's checks have found, made of the kit's lists: the checks in a narrow pane, the findings beside them. */
import { RefreshCw, Wrench } from 'lucide-react'
import { useState } from 'react'
import {
  Button,
  Checkbox,
  List,
  ListRow,
  Pane,
  PaneBody,
  PaneHead,
  Panes,
  Pill,
  Sign,
  type SignState,
  Tabs,
  Terminal,
  TerminalLine,
} from '../../ui/kit'
import styles from './work.module.css'

/**
 * One row of the narrow pane. The optional fields are handed to ListRow even when absent, as
 * `undefined`, so a check needs to give only what it has to show.
 */
interface Check {
  /**
   * Serves as the row's text, as its React key and as the value that marks the selected row, so it
   * has to be unique in the list. Two checks of one name would be highlighted together.
   */
  name: string
  /**
   * Picks the sign, and 'queued' also mutes the row. The kit's own type is used, so a state that
   * the kit doesn't know fails to compile.
   */
  state: SignState
  said: string
  /**
   * Colours `said`, not the whole row: it goes to `detailTone`. It is set by hand and doesn't
   * follow from `state`.
   */
  tone?: 'danger' | 'warning'
  /**
   * Text that is ready to show, such as '1m 12s', so nothing can be summed or sorted by it. Checks
   * that are queued or running here have none.
   */
  time?: string
}

/**
 * The order here is the order on the screen, and the pane's head counts the entries, so a new
 * check shows up in both places. The words in `said` are plain text: "3 findings" for Semgrep has
 * to be changed by hand when `FINDINGS` grows or shrinks.
 */
const CHECKS: Check[] = [
  { name: 'Lint', state: 'passed', said: 'ESLint', time: '38s' },
  { name: 'Typecheck', state: 'passed', said: 'tsc', time: '21s' },
  { name: 'Unit tests', state: 'failed', said: '1 finding', tone: 'danger', time: '1m 12s' },
  { name: 'Build & run', state: 'unknown', said: 'Docker isn’t running', tone: 'danger' },
  { name: 'Semgrep', state: 'needs_review', said: '3 findings', tone: 'warning', time: '54s' },
  { name: 'SonarQube', state: 'running', said: 'Quality gate' },
  { name: 'Playwright', state: 'queued', said: 'UI tests' },
]

/**
 * `as const` keeps each `tone` as a literal such as 'danger' in place of a plain string, which
 * lets it fit a prop that takes a fixed set of tones. It also makes the entries read-only. `rule`
 * is the React key of a row, so two findings under the same rule would clash. `code` is only shown
 * as text in the terminal and never run.
 */
const FINDINGS = [
  {
    severity: 'High',
    tone: 'danger',
    title: 'A patient’s note is put into the page as HTML',
    place: 'src/nurse/note.tsx:41',
    rule: 'react-dangerouslysetinnerhtml',
    code: '<div className={styles.note} dangerouslySetInnerHTML={{ __html: note.text }} />',
    advice: 'Show the note as text, or clean it before it is stored.',
  },
  {
    severity: 'Medium',
    tone: 'warning',
    title: 'The session cookie also goes over plain HTTP',
    place: 'src/auth/session.ts:18',
    rule: 'cookie-session-no-secure',
    code: "response.cookie('session', token, { httpOnly: true })",
    advice: 'Set secure: true on the cookie.',
  },
  {
    severity: 'Low',
    tone: 'neutral',
    title: 'A patient’s name is written to the log',
    place: 'src/answers/sync.ts:77',
    rule: 'sensitive-data-in-log',
    code: 'log.info({ synced: patient.name })',
    advice: 'Log the patient’s id in place of the name.',
  },
] as const

/**
 * Has to stand below `FINDINGS`, whose length is read as the module loads; above it, that read
 * would throw. With the three findings, the first tab counts 3. The other two leave `count` out.
 */
const TABS = [
  { id: 'findings', label: 'Findings', count: FINDINGS.length },
  { id: 'log', label: 'Log' },
  { id: 'output', label: 'Output' },
]

/**
 * Two panes built from the constants above: the checks on the left, and on the right the tabs over
 * the findings. The lists are mapped afresh on each render, while the selected check and tab are
 * the only state held here.
 */
export function Findings() {
  // Holds a check's `name`, and a row is selected when its own name equals it. It has to start as
  // a name from `CHECKS`, letter for letter, or no row is highlighted until one is clicked.
  const [check, setCheck] = useState('Semgrep')
  // Holds a tab's `id`, not its label, so it must match an entry of `TABS`.
  const [tab, setTab] = useState('findings')
  return (
    <Panes className={styles.findings}>
      <Pane>
        <PaneHead title="Checks">
          <span className={styles.facts}>
            <code>{CHECKS.length}</code>
          </span>
        </PaneHead>
        <PaneBody flush className={styles.checks}>
          <List inset={24}>
            {CHECKS.map(({ name, state, said, tone, time }) => (
              <ListRow
                key={name}
                sign={<Sign state={state} />}
                name={name}
                detail={said}
                detailTone={tone}
                time={time}
                muted={state === 'queued'}
                selected={name === check}
                onClick={() => setCheck(name)}
              />
            ))}
          </List>
        </PaneBody>
      </Pane>
      <Pane>
        <Tabs
          className={styles.tabs}
          label="Check"
          tabs={TABS}
          value={tab}
          onChange={setTab}
          actions={
            <>
              <Button variant="ghost" size="sm" icon={RefreshCw}>
                Re-run Semgrep
              </Button>
              <Button variant="primary" size="sm" icon={Wrench}>
                Create fix tasks
              </Button>
            </>
          }
        />
        <PaneBody flush>
          <List inset={24}>
            {FINDINGS.map(({ severity, tone, title, place, rule, code, advice }) => (
              <ListRow
                key={rule}
                pick={<Checkbox aria-label={`Select “${title}”`} />}
                sign={
                  <span className={styles.severity}>
                    <Pill tone={tone}>{severity}</Pill>
                  </span>
                }
                name={title}
                detail={
                  <span className={styles.place}>
                    <Button variant="link">
                      <code className={styles.path}>{place}</code>
                    </Button>
                    <code className={styles.rule}>{rule}</code>
                  </span>
                }
              >
                <Terminal>
                  <TerminalLine>{code}</TerminalLine>
                </Terminal>
                <div className={styles.advice}>
                  <p>{advice}</p>
                  <Button variant="ghost" size="sm">
                    Dismiss with reason
                  </Button>
                  <Button size="sm" icon={Wrench}>
                    Fix with Claude Code
                  </Button>
                </div>
              </ListRow>
            ))}
          </List>
        </PaneBody>
      </Pane>
    </Panes>
  )
}
