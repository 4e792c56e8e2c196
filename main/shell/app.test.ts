import { expect, test, vi } from 'vitest'
import { type AppContext, createApp } from './app'

/** The machine may be busy. */
const soon = <T>(check: () => T) => vi.waitFor(check)

function start(more: Partial<AppContext> = {}) {
  const happened: string[] = []
  const app = createApp({
    facts: {} as AppContext['facts'],
    lock: { take: async () => true, release: () => happened.push('released') },
    registerScheme: async () => true,
    focus: async () => {},
    starting: () => happened.push('browser'),
    // `push` returns the new length, which is at least 1, so this both records the question and
    // agrees to it.
    mayClose: () => happened.push('close') > 0,
    closeAll: async () => void happened.push('closed'),
    ...more,
  })
  // A finished quit sets a timer that ends the process, which here would be the test run.
  vi.spyOn(process, 'exit').mockImplementation((() => {}) as never)
  const note = (event: string) => () => void happened.push(event)
  return { app, happened, note }
}

test('is ready once, after everybody has subscribed, and tells who comes later', async () => {
  const { app, happened, note } = start()
  expect(await app.lockInstance()).toBe(true)
  app.on('ready', note('first'))
  app.on('ready', note('second'))
  // The lock has been granted, so the browser is starting, but `becomeReady` still waits for
  // `setImmediate`. This lets the second listener subscribe in time.
  expect([app.isReady(), happened]).toEqual([false, ['browser']])
  await soon(() => expect(happened).toEqual(['browser', 'first', 'second']))
  app.on('ready', note('late'))
  await soon(() => expect(happened.at(-1)).toBe('late'))
})

test('is never ready as a second instance', async () => {
  const { app, happened, note } = start({ lock: { take: async () => false, release() {} } })
  app.on('will-quit', note('will-quit'))
  expect(await app.lockInstance()).toBe(false)
  app.on('ready', note('ready'))
  app.quit()
  await soon(() => expect(happened.at(-1)).toBe('will-quit'))
  // No 'browser', as a second instance doesn't start. 'released' is missing because this lock's
  // `release` records nothing.
  expect([app.isReady(), happened]).toEqual([false, ['close', 'closed', 'will-quit']])
})

test('quits in its order, and asks nobody further once somebody objects', async () => {
  const { app, happened, note } = start()
  let held = true
  app.on('before-quit', event => {
    happened.push('hold')
    if (held) event.preventDefault()
  })
  app.on('before-quit', () => {
    happened.push('offline')
    throw new Error('The network is gone.')
  })
  app.on('before-quit', note('flush'))
  app.on('will-quit', note('stopped'))
  app.on('will-quit', note('saved'))
  vi.spyOn(console, 'error').mockImplementation(() => {})

  app.quit()
  // The objection ends the round before 'offline' is asked. `splice` also empties the record for
  // the next attempt.
  expect(happened.splice(0)).toEqual(['hold'])
  held = false
  app.quit()
  app.quit()
  await soon(() => expect(happened.at(-1)).toBe('released'))
  // The listener that throws doesn't keep 'flush' from its turn, and the repeated `quit` adds
  // nothing, as `isQuitting` is already set.
  expect(happened).toEqual(['hold', 'offline', 'flush', 'close', 'closed', 'stopped', 'saved', 'released'])
})

test('stays when a window stays', async () => {
  const { app, happened, note } = start({ mayClose: () => false })
  app.on('will-quit', note('will-quit'))
  app.quit()
  // Gives `closeAll` and 'will-quit' the time to run, had `quit` gone on wrongly.
  await new Promise(resolve => setImmediate(resolve))
  expect(happened).toEqual([])
})
