/** For the tests of a project’s screens: somebody is signed in, and the next window opens on this screen of Tidewatch. */
import { onTestFinished } from 'vitest'
import type { WayOn } from '../../common/way-on'
import { router } from '../ui/app/router'
import { rememberSelectedProject } from '../ui/session'
import { resetBridge } from './fake-bridge'
import { card, HALDEN, me, SIGNED_IN } from './people'

export const ok = <T>(data: T) => ({ ok: true, data }) as const
export const refused = (message: string, code = 'conflict', way?: WayOn) =>
  ({ ok: false, error: { code, message, ...(way && { data: { way } }) } }) as const

export async function openProjectScreen(path: string, answers: Parameters<typeof resetBridge>[0] = {}) {
  const { id, name, repository: repo } = card('Tidewatch')
  localStorage.clear()
  rememberSelectedProject({ id, name, repo }, HALDEN.id)
  await router.navigate(path)
  resetBridge({
    'auth:bootstrap': () => SIGNED_IN,
    'workspace:resolve': () => ok({ status: 'ready', me: me() }),
    'pipeline:list-projects': () => ok([card(name)]),
    'comments:open': () => ok([]),
    ...answers,
  })
}

/** All that the window shows from now on: some screens change their address as soon as they are there. */
export function placesShown(): string[] {
  const places: string[] = []
  onTestFinished(
    router.subscribe(({ location }) => {
      places.push(location.pathname + location.search)
    }),
  )
  return places
}
