/** The frame around every screen of a signed-in user: where to go, what everybody has to know, and the screen itself. */
import { Outlet, useLocation } from 'react-router'
import { MembersProvider } from '../../projects/pipeline/stages/members'
import { ProjectsProvider, useRefreshing } from '../data'
import { Titlebar } from '../kit'
import { SelectedProjectProvider } from '../session'
import styles from './app-shell.module.css'
import { AccessBanner } from './notices/access-banner'
import { ConnectivityBanner } from './notices/connectivity-banner'
import { HarnessFallbackNotice } from './notices/harness-fallback'
import { RemoteSupportIndicator } from './notices/support-indicator'
import { UpdateNotice } from './notices/update-dialog'
import { AnimatedContent, screenKey } from './screen-entry'
import { Sidebar } from './sidebar/sidebar'
import { NotificationClicks } from './workers/notice-clicks'
import { RunDeepLink } from './workers/run-link'
import { EcosystemPublisher, PresenceReporter, TeamMessageSound } from './workers/workers'

export function AppShell() {
  return (
    <ProjectsProvider>
      <SelectedProjectProvider>
        <EcosystemPublisher />
        <RunDeepLink />
        <NotificationClicks />
        <HarnessFallbackNotice />
        <UpdateNotice />
        <PresenceReporter />
        <TeamMessageSound />
        <div className={styles.window}>
          <Titlebar />
          <div className={styles.frame}>
            <Sidebar />
            <div className={styles.plane}>
              <ConnectivityBanner />
              <AccessBanner />
              <RemoteSupportIndicator />
              <MembersProvider>
                <Content />
              </MembersProvider>
            </div>
          </div>
        </div>
      </SelectedProjectProvider>
    </ProjectsProvider>
  )
}

function Content() {
  const key = screenKey(useLocation().pathname)
  return (
    <main className={styles.content}>
      <FreshnessBar />
      <AnimatedContent key={key}>
        <Outlet />
      </AnimatedContent>
    </main>
  )
}

/** A thin line while what is shown is being asked for again. */
function FreshnessBar() {
  return (
    useRefreshing() && (
      <div role="status" aria-label="Updating" className={styles.freshness}>
        <span className={styles.unseen}>Updating…</span>
      </div>
    )
  )
}
