/** Samples of everything that leads somewhere: sidebar, settings column, window and top bars, tabs, filters. */
import {
  Bell,
  Building2,
  Cable,
  Download,
  Eye,
  Folder,
  GitBranch,
  KeyRound,
  Layers,
  LifeBuoy,
  Link2,
  Pause,
  Plug,
  RefreshCw,
  SlidersHorizontal,
} from 'lucide-react'
import { useState } from 'react'
import {
  Brand,
  Button,
  EnvChip,
  NavItem,
  PageHeader,
  SegmentedControl,
  SubNav,
  SubNavItem,
  Tabs,
  Titlebar,
  Topbar,
} from '../../ui/kit'
import type from '../../ui/kit/type.module.css'
import { Row, Spec, Stack } from '../layout'
import styles from './samples.module.css'

/**
 * Lays out the bars and menus with fixed content, and keeps one state for each control that can be
 * switched. The four are independent: changing the filter leaves the tabs as they are. The links
 * take their target from `to`, so they need a router around this component if they are to lead
 * anywhere.
 */
export function Navigation() {
  // Holds the `id` of a tab from the list given below. Only "Findings" brings a `count`; the other
  // three leave it out, so the sample shows tabs with and without a number.
  const [tab, setTab] = useState('findings')
  // Selects a segment in the page header and filters nothing, as there is no list here. The counts
  // are written by hand and add up: 10 connected and 2 that need attention make the 12 under
  // "All". Change them together.
  const [filter, setFilter] = useState('all')
  // Belongs to the small segmented control, the one with `size="sm"`. The control next to it has
  // its own state, so the two can be compared in different positions.
  const [intent, setIntent] = useState('answer')
  // Starts on 'github' and can move to 'gitlab' or 'bitbucket'. The fourth option, 'url', is
  // disabled, so it shows how a segment looks that can't be chosen; don't use it as the start
  // value, or the sample would open on that segment.
  const [source, setSource] = useState('github')
  // The nav item with the test id "nav-item-active" and the first entry of the settings column
  // both lead to "/pipeline", and no item is given an active flag here. In both top bars the last
  // crumb has no `to`, since it names the page that the reader is on. The narrow bar gets no prop
  // that says so: its width comes from the class on the Spec around it, so without `styles.narrow`
  // it would be a second wide sample.
  return (
    <Stack>
      <div className={styles.bench}>
        <div className={styles.sidebar}>
          <Brand />
          <div data-testid="nav-items">
            <NavItem to="/projects" icon={Folder} label="Projects" />
            <NavItem to="/pipeline" icon={Layers} label="Pipeline" data-testid="nav-item-active" />
            <NavItem to="/integrations" icon={Plug} label="Integrations" data-testid="nav-item-default" />
          </div>
        </div>
        <Spec id="sub-nav" className={styles.subNav}>
          <SubNav label="Settings" footer={<span className={type['mono-face']}>v1.4.2</span>}>
            <SubNavItem to="/pipeline" icon={Building2} label="Workspace" />
            <SubNavItem to="/settings/repositories" icon={GitBranch} label="Repository providers" />
            <SubNavItem to="/settings/secrets" icon={KeyRound} label="Secrets vault" />
            <SubNavItem to="/settings/notifications" icon={Bell} label="Notifications" />
            <SubNavItem to="/settings/mcp-server" icon={Cable} label="MCP server" />
            <SubNavItem to="/settings/support" icon={LifeBuoy} label="Support" />
          </SubNav>
        </Spec>
        <Stack>
          <Spec id="titlebar-demo" stretch className={styles.framed}>
            <Titlebar />
          </Spec>
          <Spec id="page-header" stretch>
            <PageHeader
              title="Integrations"
              subtitle="The tools that your stages call, and whether they answer."
              aside={
                <SegmentedControl
                  label="Filter tools"
                  value={filter}
                  onChange={setFilter}
                  options={[
                    { value: 'all', label: 'All', count: 12 },
                    { value: 'connected', label: 'Connected', count: 10 },
                    { value: 'attention', label: 'Needs attention', count: 2 },
                  ]}
                />
              }
            />
          </Spec>
        </Stack>
      </div>
      <Spec id="topbar" stretch>
        <Topbar
          crumbs={[
            { label: 'Clinic Intake', to: '/projects' },
            { label: 'Pipeline', to: '/pipeline' },
            { label: '07 · Testing' },
          ]}
          actions={
            <>
              <EnvChip icon={GitBranch}>main · 4f2a91c</EnvChip>
              <Button variant="ghost" icon={Eye}>
                View repository
              </Button>
              <Button icon={Pause}>Pause pipeline</Button>
              <Button variant="primary" icon={Eye}>
                Review stage 7
              </Button>
            </>
          }
        />
      </Spec>
      <Spec
        id="topbar-narrow"
        stretch
        caption="Estreita: os botões discretos ficam só com o ícone"
        className={styles.narrow}
      >
        <Topbar
          crumbs={[
            { label: 'Clinic Intake', to: '/projects' },
            { label: 'Pipeline', to: '/pipeline' },
            { label: '09 · Automated validation' },
          ]}
          actions={
            <>
              <Button variant="ghost" icon={SlidersHorizontal}>
                Test settings
              </Button>
              <Button variant="ghost" icon={Download}>
                Download report
              </Button>
              <Button icon={RefreshCw}>Re-run validation</Button>
            </>
          }
        />
      </Spec>
      <Spec id="tabs" stretch>
        <Tabs
          label="Run detail"
          value={tab}
          onChange={setTab}
          tabs={[
            { id: 'findings', label: 'Findings', count: 2 },
            { id: 'log', label: 'Log' },
            { id: 'output', label: 'Output' },
            { id: 'config', label: 'Config' },
          ]}
          actions={
            <Button variant="ghost" size="sm" icon={RefreshCw}>
              Run Semgrep again
            </Button>
          }
        />
      </Spec>
      <Row label="Segmented com ícones">
        <Spec id="segmented-icons">
          <SegmentedControl
            label="Source"
            value={source}
            onChange={setSource}
            options={[
              { value: 'github', label: 'GitHub', icon: GitBranch },
              { value: 'gitlab', label: 'GitLab', icon: GitBranch },
              { value: 'bitbucket', label: 'Bitbucket', icon: GitBranch },
              { value: 'url', label: 'Git address', icon: Link2, disabled: true },
            ]}
          />
        </Spec>
        <Spec id="segmented-sm">
          <SegmentedControl
            size="sm"
            label="What you write"
            value={intent}
            onChange={setIntent}
            options={[
              { value: 'answer', label: 'Answer' },
              { value: 'ask', label: 'Ask' },
            ]}
          />
        </Spec>
      </Row>
    </Stack>
  )
}
