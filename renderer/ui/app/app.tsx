/** What the window shows: a chain of gates from "nobody is signed in" to the screens of a workspace. */
import { lazy, type ReactNode, Suspense, useEffect } from 'react'
import { RouterProvider } from 'react-router/dom'
import { useOnboarding } from '../../onboarding/frame/use-onboarding'
import { EggHost } from '../../projects/celebration/egg-host'
import { InviteLinkProvider, useCatalogRoute } from '../data'
import { AuthProvider, forgetSelectedProject, useAuth, useWorkspace, WorkspaceProvider } from '../session'
import { InviteLinkNotice } from '../sign-in/invite-notice'
import { LoginScreen } from '../sign-in/login-screen'
import { SessionUnavailableScreen } from '../sign-in/session-unavailable-screen'
import { TwoFactorScreen } from '../sign-in/two-factor-screen'
import {
  WorkspaceNotInvitedScreen,
  WorkspaceSetupScreen,
  WorkspaceUnavailableScreen,
} from '../sign-in/workspace-screens'
import { FirstScreen } from './first-screen'
import { EcosystemAuthBridge, WorkspaceTrouble } from './public-status'
import { router } from './router'
import { useShellWorkspace } from './shell-workspace'
import { SplashScreen } from './splash-screen'
import { enterFromWelcome } from './welcome'

const CatalogScreen = lazy(async () => ({
  default: (await import('../../catalog/catalog-screen')).CatalogScreen,
}))

const WelcomeWizard = lazy(async () => ({
  default: (await import('../../onboarding/frame/welcome-wizard')).WelcomeWizard,
}))

const CelebrationOverlay = lazy(async () => ({
  default: (await import('../../catalog/celebration/overlay')).CelebrationOverlay,
}))

export function App() {
  // The design catalog shows all components. It is for development, and takes the application's place at its own address.
  const catalog = useCatalogRoute()
  if (catalog === 'checking') return <SplashScreen />
  if (catalog === 'on') {
    return (
      <Suspense fallback={<SplashScreen />}>
        <CatalogScreen />
      </Suspense>
    )
  }
  return (
    <AuthProvider>
      {/* Draws nothing: it tells the maker’s other applications, in a file, whether somebody is signed in. */}
      <EcosystemAuthBridge />
      <InviteLinkProvider>
        <AuthGate />
      </InviteLinkProvider>
      {/* Celebrates a new project that has one of a few special names. */}
      <EggHost overlay={CelebrationOverlay} />
    </AuthProvider>
  )
}

/** For the gates' own screens: once one of them stands, the application has started well. */
const asFirstScreen = (screen: ReactNode) => <FirstScreen>{screen}</FirstScreen>

function AuthGate() {
  const { phase } = useAuth()
  useEffect(() => {
    if (phase !== 'unauthenticated') return
    // The next user starts afresh.
    forgetSelectedProject()
    void router.navigate('/', { replace: true })
  }, [phase])

  switch (phase) {
    case 'loading':
      return <SplashScreen />
    case 'authenticated':
      return (
        <WorkspaceProvider>
          {/* Draws nothing either: it writes into the same file why there is no workspace. */}
          <WorkspaceTrouble />
          <WorkspaceGate />
          <InviteLinkNotice />
        </WorkspaceProvider>
      )
    case 'requires_2fa':
      return asFirstScreen(<TwoFactorScreen />)
    case 'unavailable':
      return asFirstScreen(<SessionUnavailableScreen />)
    default:
      return asFirstScreen(<LoginScreen />)
  }
}

function WorkspaceGate() {
  const { status, me } = useWorkspace()
  const workspaceId = me?.workspace?.id ?? null
  const shellWorkspace = useShellWorkspace(workspaceId)
  const onboarding = useOnboarding(me?.user.id ?? null)
  useEffect(() => {
    if (status === 'ready' && workspaceId) {
      void import('../../team/messages/thread/outbox').then(({ sendUnsent }) => sendUnsent())
    }
  }, [status, workspaceId])

  switch (status) {
    case 'ready':
      // After a switch, the screens of the last workspace are left before those of the next are built.
      if (shellWorkspace !== workspaceId || onboarding.status === 'loading') return <SplashScreen />
      if (onboarding.status === 'wizard') {
        return (
          <Suspense fallback={<SplashScreen />}>
            <FirstScreen>
              <WelcomeWizard
                state={onboarding.state}
                onChange={onboarding.save}
                onDone={project => enterFromWelcome(project, workspaceId)}
              />
            </FirstScreen>
          </Suspense>
        )
      }
      return <RouterProvider key={workspaceId ?? 'none'} router={router} />
    case 'setup_required':
      return asFirstScreen(<WorkspaceSetupScreen />)
    case 'invitation_required':
      return asFirstScreen(<WorkspaceNotInvitedScreen />)
    case 'error':
      return asFirstScreen(<WorkspaceUnavailableScreen />)
    default:
      return <SplashScreen />
  }
}
