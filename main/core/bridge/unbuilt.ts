// What the screens hear from areas that aren't there yet: an honest "no", so that nothing hangs.

import { fail } from '../result'
import { shell } from '../shell'
import { channelTables, type Requests } from './channels'
import { isTaken } from './handlers'

const MESSAGE = 'This part of Plovin isn’t available yet.'

/** Their screens expect a plain value, and would take a failure for one. A call that fails is what they can tell. */
const PLAIN_ANSWERS: ReadonlySet<string> = new Set<keyof Requests>([
  'remote-support:status',
  'updates:snapshot',
  'updates:check',
  'updates:cancel-download',
  'updates:discard-download',
])

/** Comes after every area has registered its handlers. */
export function answerUnbuiltChannels(): void {
  const channels = Object.values(channelTables).flatMap(table => Object.values(table))
  for (const channel of channels.filter(channel => !isTaken(channel))) {
    shell().bridge.handle(channel, async () => {
      if (PLAIN_ANSWERS.has(channel)) throw new Error(MESSAGE)
      return fail('not_available', MESSAGE)
    })
  }
}
