/** Samples of the surfaces that content lies on: cards, panels, tables, the drawer, settings, and nothing at all. */
import {
  Cloud,
  Ellipsis,
  FolderPlus,
  GitBranch,
  KeyRound,
  Plus,
  ShieldCheck,
  Trash2,
  Zap,
} from 'lucide-react'
import { useState } from 'react'
import {
  Avatar,
  Button,
  Card,
  CardTitle,
  cx,
  Drawer,
  EmptyState,
  Field,
  Icon,
  InlineAlert,
  Input,
  KVList,
  OutputRow,
  Panel,
  Pill,
  SettingsSection,
  StatusDot,
  Table,
  TBody,
  TD,
  TH,
  THead,
  TR,
} from '../../ui/kit'
import type from '../../ui/kit/type.module.css'
import { Spec, Stack } from '../layout'
import { Feet } from './feet'
import { Pictures } from './pictures'
import styles from './samples.module.css'

/**
 * One entry makes one table row. Here status is the tone of the dot and label the words beside it,
 * so the two must be kept in agreement by hand: danger goes with "Unreachable". The status also
 * picks the selected row. Names are React keys and go into the label of the row's action button,
 * so they must differ. The const assertion keeps status a literal that fits the dot's tone.
 */
const TOOLS = [
  {
    name: 'Claude Code',
    sub: 'Implementation and review',
    kind: 'Terminal',
    stages: '06 · 07 · 09',
    status: 'success',
    label: 'Connected',
    last: '2m ago',
  },
  {
    name: 'Cloudflare',
    sub: 'DNS and tunnels',
    kind: 'MCP',
    stages: '08 · 10',
    status: 'warning',
    label: 'Token expires in 2d',
    last: '3h ago',
  },
  {
    name: 'Nginx Proxy Manager',
    sub: 'Routing to the environments',
    kind: 'MCP',
    stages: '08',
    status: 'danger',
    label: 'Unreachable',
    last: '1d ago',
  },
] as const

/**
 * There is no field for the outcome: the panel gives each of these rows the same shield in the
 * passed style, so a failed check would need a new field and a choice of icon. The count in the
 * panel's head is a fixed 8 and doesn't follow the length of this list. Names serve as React keys.
 */
const CHECKS = [
  { name: 'No known vulnerabilities', tool: 'Semgrep', time: '54s' },
  { name: 'Types and lint', tool: 'Lint and Typecheck', time: '38s' },
  { name: 'Booking a visit', tool: 'Playwright', time: '1m 12s' },
]

/**
 * Puts two columns of samples first, cards on the left and the panel and table on the right, then
 * the pictures and the feet at full length below. It keeps no state, so nothing here changes
 * between renders; the drawer, which does need state, has its own component. The second card has
 * no Spec because the first already stands for the card under that id.
 */
export function Surfaces() {
  // A table row counts as selected when its status is warning, so exactly one of the three tools,
  // the one whose token expires in 2d, shows that look; a second tool with a warning would be
  // selected too. The action buttons have an icon and no text, so their aria-label is what names
  // them, and adding the tool's name, as in "Actions for Claude Code", tells the rows apart. The
  // heading of that column keeps its word in a span for the same reason: the column would
  // otherwise have no name.
  return (
    <Stack>
      <div className={styles.surfaces}>
        <Stack>
          <Spec id="card" stretch>
            <Card>
              <CardTitle>Project</CardTitle>
              <div className={type['dialog-title']}>Clinic Intake</div>
              <KVList
                items={[
                  { key: 'Repository', value: 'halden/clinic-intake', mono: true },
                  { key: 'Branch', value: 'main', mono: true },
                  { key: 'Started', value: 'Feb 11, 2026' },
                  { key: 'Container', value: 'healthy :8080', mono: true, tone: 'success' },
                  { key: 'Proxy host', value: 'not configured', mono: true, tone: 'danger' },
                ]}
              />
            </Card>
          </Spec>
          <Card>
            <CardTitle aside={<Button variant="link">View all</Button>}>Artifacts</CardTitle>
            <div className={styles.outputs}>
              <OutputRow name="SPEC.md" sub="v3 · approved" />
              <OutputRow name="PRODUCT.md" sub="v2 · approved" />
            </div>
          </Card>
        </Stack>
        <Stack>
          <Spec id="panel" stretch>
            <Panel title="Checks" count={8} flush>
              {CHECKS.map(({ name, tool, time }) => (
                <div key={name} className={styles.check}>
                  <Icon icon={ShieldCheck} size={16} className={styles.passed} />
                  <div className={styles.grow}>
                    <div className={type.cut}>{name}</div>
                    <div className={styles.remark}>{tool}</div>
                  </div>
                  <span className={cx(type['mono-face'], styles.muted)}>{time}</span>
                </div>
              ))}
            </Panel>
          </Spec>
          <Spec id="table" stretch className={styles.wide}>
            <Table>
              <THead>
                <tr>
                  <TH>Tool</TH>
                  <TH>Connection</TH>
                  <TH>Used in stages</TH>
                  <TH>Status</TH>
                  <TH>Last used</TH>
                  <TH>
                    <span className={styles.unseen}>Actions</span>
                  </TH>
                </tr>
              </THead>
              <TBody>
                {TOOLS.map(({ name, sub, kind, stages, status, label, last }) => (
                  <TR key={name} selected={status === 'warning'}>
                    <TD>
                      <div className={styles.strong}>{name}</div>
                      <div className={styles.remark}>{sub}</div>
                    </TD>
                    <TD>
                      <Pill size="sm" mono>
                        {kind}
                      </Pill>
                    </TD>
                    <TD className={type['mono-face']}>{stages}</TD>
                    <TD>
                      <StatusDot tone={status}>{label}</StatusDot>
                    </TD>
                    <TD className={styles.muted}>{last}</TD>
                    <TD>
                      <Button variant="ghost" size="sm" icon={Ellipsis} aria-label={`Actions for ${name}`} />
                    </TD>
                  </TR>
                ))}
              </TBody>
            </Table>
          </Spec>
        </Stack>
      </div>
      <Pictures />
      <Feet />
    </Stack>
  )
}

/**
 * The drawer and the button that brings it back take turns inside one Spec, so the id "drawer"
 * stays in place whichever of them is shown. The empty state and the settings next to it don't
 * depend on the drawer. Apart from closing and reopening, the buttons here have no click handler
 * and serve as looks alone.
 */
export function DrawerDemo() {
  // Starts true so that the drawer can be seen without a click. Closing sets false and the button
  // sets true, instead of flipping the value, so a close reported twice still leaves it closed.
  // The value lives in this component, so mounting it again opens the drawer again.
  const [open, setOpen] = useState(true)
  // Closing takes the Drawer out of the tree instead of hiding it, so anything it or its content
  // keeps in state starts afresh on reopening. Of the two workspace fields, the name gets a
  // defaultValue, React's way to give a start value and leave the typing to the input. The ID gets
  // a fixed value and is marked readOnly, since React expects a value without onChange to be
  // declared that way. The settings Spec holds two sections on purpose of one id, so both belong
  // to the same sample.
  return (
    <div className={styles.drawerDemo}>
      <Spec id="drawer" stretch className={styles.drawer}>
        {open ? (
          <Drawer
            tone="warning"
            icon={Cloud}
            title="Cloudflare"
            subtitle="MCP · stages 08 and 10"
            onClose={() => setOpen(false)}
            footer={
              <>
                <Button icon={Zap}>Test connection</Button>
                <Button variant="ghost" icon={Trash2}>
                  Disconnect
                </Button>
              </>
            }
          >
            <InlineAlert tone="warning" title="Token expires in 2 days">
              Stage 08 fails without it.
            </InlineAlert>
            <Button variant="primary" icon={KeyRound}>
              Rotate token
            </Button>
            <div>
              <h3 className={styles.subtitle}>Configuration</h3>
              <KVList
                items={[
                  { key: 'Account', value: '8f2c…41d0', mono: true },
                  { key: 'Zone', value: 'halden.example', mono: true },
                  { key: 'Expires', value: 'Mar 7, 2026 14:07', mono: true, tone: 'warning' },
                ]}
              />
            </div>
          </Drawer>
        ) : (
          <Button className={styles.start} onClick={() => setOpen(true)}>
            Open drawer
          </Button>
        )}
      </Spec>
      <Stack>
        <Spec id="empty-state" stretch className={styles.dashed}>
          <EmptyState
            icon={FolderPlus}
            title="No projects yet"
            description="One line is enough to begin. The pipeline takes it through every stage, and you approve each result before the next one starts."
            actions={
              <>
                <Button icon={GitBranch}>Import repository</Button>
                <Button variant="primary" icon={Plus}>
                  New project
                </Button>
              </>
            }
          />
        </Spec>
        <Spec id="settings-section" stretch>
          <SettingsSection
            title="General"
            description="How the workspace shows here and in the pipeline service."
          >
            <div className={styles.pair}>
              <Field label="Workspace name">
                <Input defaultValue="Halden Works" />
              </Field>
              <Field label="Workspace ID">
                <Input mono readOnly value="wks_7Qm2xV9a" />
              </Field>
            </div>
          </SettingsSection>
          <SettingsSection title="Members" description="Everyone here can open the workspace.">
            <div className={styles.member}>
              <Avatar name="Ines Moreau" color={1} />
              <div className={styles.grow}>
                <div className={styles.strong}>Ines Moreau</div>
                <div className={styles.remark}>ines@halden.example</div>
              </div>
              <Pill size="sm">You</Pill>
            </div>
          </SettingsSection>
        </Spec>
      </Stack>
    </div>
  )
}
