import { expect, test, vi } from 'vitest'
import { beginApplication } from './application'
import bridge from './core/bridge/page'
import { testServices } from './session/for-tests'

/** What the screens can ask for and say, by the channels that it goes over. */
function saidByScreens(): string[] {
  const said: string[] = []
  const say = (channel: string) => void said.push(channel)
  const port = { invoke: async (channel: string) => say(channel), send: say, on: () => () => {} }
  for (const area of Object.values(bridge(port, 'linux'))) {
    const operations = typeof area === 'object' ? Object.values(area) : [area]
    for (const run of operations) {
      if (typeof run === 'function') (run as (listener: () => void) => unknown)(() => {})
    }
  }
  return said.sort()
}

test('everything that a screen can ask for is answered once the application has begun', async () => {
  vi.stubEnv('PLOVIN_ENV', 'test')
  const { shell, settings, userData } = await testServices()
  settings({ PLOVIN_ENV: 'test' })
  const heard = [vi.spyOn(shell.bridge, 'handle'), vi.spyOn(shell.bridge, 'listen')]
  await beginApplication({ files: userData, devServer: null, background: true }, userData)
  shell.emit('ready')
  expect(heard.flatMap(({ mock }) => mock.calls.map(([channel]) => channel)).sort()).toEqual(saidByScreens())
})
