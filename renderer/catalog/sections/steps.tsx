/** A stage at work, made of the kit's lists, sections and feet: the steps of a deployment, one of them failed. */
import { Globe, RotateCcw, Settings, WandSparkles } from 'lucide-react'
import { useState } from 'react'
import {
  Button,
  Foot,
  Icon,
  KVList,
  List,
  ListRow,
  Pane,
  PaneBody,
  PaneHead,
  PaneSection,
  Panes,
  Pill,
  Sign,
  StatusDot,
  Switch,
  Terminal,
  TerminalLine,
  ToolChip,
} from '../../ui/kit'
import styles from './work.module.css'

/**
 * Steps that are finished, numbered by position: index 0 becomes step 1, index 1 step 2. Their
 * Docker chip is written into the row, so entries carry no tool of their own. Names serve as React
 * keys and must differ.
 */
const DONE = [
  { name: 'Build image', detail: 'halden/clinic-intake:9c3e07b · linux/amd64', time: '1m 12s' },
  { name: 'Transfer image to test host', detail: 'already there: it was built on the host', time: '1s' },
]

/**
 * Steps that haven't run yet, hence no time. Numbering goes on at index + 4, giving 4, 5 and 6,
 * because two finished steps and the failed step 3 come first. A change in the length of DONE
 * means adjusting the fixed 3, this offset and the "2 done · 1 failed · 3 to go" in the head.
 */
const TO_COME = [
  {
    name: 'Configure proxy host',
    detail: 'intake-test.halden.example → 10.20.0.12:20417',
    tool: 'Nginx Proxy Manager',
  },
  { name: 'Create DNS record', detail: 'CNAME intake-test → proxy.halden.example', tool: 'Cloudflare' },
  { name: 'Smoke test', detail: 'GET / and /health expect 200', tool: 'Playwright' },
]

/**
 * Holds the two switches a visitor can change, the opened diagnosis and the automatic fix; they
 * don't affect one another. The steps themselves are fixed data, and Environment takes no props,
 * so neither switch changes the right-hand pane.
 */
export function Deployment() {
  // Starts open, so the diagnosis shows at first render. The same value sets the row's expanded
  // flag and decides whether Diagnosis is rendered, which keeps the two in step. Closing removes
  // Diagnosis altogether; it has no state of its own to lose.
  const [open, setOpen] = useState(true)
  // Drives both the switch and the title beside it, which reads "Fix automatically is off" at
  // first. The setter is handed over as it is, so the switch has to report the new boolean and not
  // an event.
  const [fixes, setFixes] = useState(false)
  // The rows come in the order of a run: checks beforehand, finished steps, the failed one, steps
  // to come. The checks row has no number, so counting starts with the first entry of DONE. The
  // failed row is the one given a click handler and children.
  return (
    <Panes className={styles.deployment}>
      <Pane>
        <PaneHead title="Deployment steps">
          <span className={styles.facts}>
            <code>2 done · 1 failed · 3 to go</code>
          </span>
        </PaneHead>
        <PaneBody flush>
          <List inset={24}>
            <ListRow
              sign={<Sign state="done" />}
              name="Before step 1"
              detail={<code>7 checks · 1 fixed by Plovin · all clear</code>}
              time="6 min ago"
            />
            {DONE.map(({ name, detail, time }, index) => (
              <ListRow
                key={name}
                sign={<Sign state="done" />}
                number={index + 1}
                name={name}
                detail={<code>{detail}</code>}
                tool={<ToolChip label="Docker" status="connected" />}
                time={time}
              />
            ))}
            <ListRow
              sign={<Sign state="failed" />}
              number={3}
              name="Start container on test host"
              detail="Nothing answers on port 3000 inside the container."
              detailTone="danger"
              tool={<ToolChip label="Docker" status="error" />}
              time="2m 31s"
              tone="danger"
              expanded={open}
              onClick={() => setOpen(!open)}
            >
              {open && <Diagnosis />}
            </ListRow>
            {TO_COME.map(({ name, detail, tool }, index) => (
              <ListRow
                key={name}
                muted
                sign={<Sign state="queued" />}
                number={index + 4}
                name={name}
                detail={<code>{detail}</code>}
                tool={<ToolChip label={tool} status="off" />}
              />
            ))}
          </List>
        </PaneBody>
        <Foot
          lead={<Switch checked={fixes} onChange={setFixes} label="Fix automatically" />}
          title={`Fix automatically is ${fixes ? 'on' : 'off'}`}
          note="Failures wait for you (Agent fix this, the Agent block)."
        />
      </Pane>
      <Pane>
        <PaneHead title="Test environment">
          <Button variant="ghost" size="sm" icon={Settings} aria-label="Setup" />
        </PaneHead>
        <PaneBody flush>
          <Environment />
        </PaneBody>
      </Pane>
    </Panes>
  )
}

/**
 * The terminal text backs up the answer above it. With -p 20417:3000 Docker sends host port 20417
 * to port 3000 in the container, but the app listens on 8080, so the wait ends with no answer.
 * Host port 20417 is also the target of the proxy step in TO_COME, and the image tag matches the
 * one built in DONE; change them together to keep the story whole.
 */
const Diagnosis = () => (
  <div className={styles.diagnosis}>
    <div className={styles.diagnosisHead}>
      <Icon icon={WandSparkles} />
      <strong>Agent diagnosis</strong>
      <Pill tone="success">high confidence</Pill>
      <span className={styles.facts}>claude-sonnet-5 · $0.21 · 1m 08s</span>
      <Button variant="ghost" size="sm" icon={RotateCcw}>
        Investigate again
      </Button>
    </div>
    <p className={styles.answer}>The app listens on port 8080; the setup says 3000.</p>
    <Terminal>
      <TerminalLine>
        docker run -d --name plovin-clinic-intake-test-9c3e07b -p 20417:3000 halden/clinic-intake:9c3e07b
      </TerminalLine>
      <TerminalLine tone="warn">Waiting for plovin-clinic-intake-test-9c3e07b to answer… 120 s</TerminalLine>
      <TerminalLine tone="error">Nothing answers on port 3000 inside the container.</TerminalLine>
    </Terminal>
  </div>
)

/**
 * The tone colours the dot of each row. The const assertion keeps the tones literal, which the
 * comparison with "warning" and the dot's tone prop rely on.
 */
const TOOLS = [
  { name: 'Docker', state: 'Connected · used 2 min ago', tone: 'success' },
  { name: 'Nginx Proxy Manager', state: 'Connected · used 1 d ago', tone: 'success' },
  { name: 'Cloudflare', state: 'Token expires in 6d', tone: 'warning' },
] as const

/**
 * Newest first, with the version as React key, so a version may appear once. The replaced
 * deployment spells out an undefined tone to keep the three entries alike in shape, so that tone
 * can be taken from any of them; its state then gets no tone.
 */
const DEPLOYMENTS = [
  { version: '9c3e07b', when: 'today 14:07', state: 'Failed', tone: 'danger' },
  { version: '4f2a91c', when: 'Mar 4 16:40', state: 'Live', tone: 'success' },
  { version: 'b81d20e', when: 'Phase 2 · Mar 2 11:15', state: 'Replaced', tone: undefined },
] as const

/**
 * Returns a fragment, so the three sections land directly in the pane body without a wrapper
 * between them. In the tools list the dot takes the tone as it is, but the text takes it just for
 * a warning: a connected tool has a success dot and untoned text, an expiring token has both in
 * warning. Recent deployments pass their tone straight on, success included.
 */
const Environment = () => (
  <>
    <PaneSection
      title="Address"
      aside={
        <Button variant="link" icon={Globe}>
          intake-test.halden.example
        </Button>
      }
    >
      <KVList
        items={[
          { key: 'Host', value: 'halden-test (10.20.0.12)', mono: true },
          { key: 'Container', value: 'healthy · :20416', mono: true, tone: 'success' },
          { key: 'DNS', value: 'CNAME → proxy.halden.example', mono: true },
        ]}
      />
    </PaneSection>
    <PaneSection flush title="Tools in this stage">
      <List inset={24}>
        {TOOLS.map(({ name, state, tone }) => (
          <ListRow
            key={name}
            sign={<StatusDot tone={tone} />}
            name={name}
            state={state}
            stateTone={tone === 'warning' ? tone : undefined}
          />
        ))}
      </List>
    </PaneSection>
    <PaneSection flush title="Recent deployments">
      <List inset={24}>
        {DEPLOYMENTS.map(({ version, when, state, tone }) => (
          <ListRow
            key={version}
            name={
              <>
                <code>{version}</code> <span className={styles.facts}>{when}</span>
              </>
            }
            state={state}
            stateTone={tone}
          />
        ))}
      </List>
    </PaneSection>
  </>
)
