/*
 * These tests pin how the thread's messages are merged, grouped and keyed, and how mentions are
 * found and inserted. Messages come from small builders that place them in minutes around one
 * fixed noon, so no result depends on the real clock. Merged lists are compared as ids and thread
 * items as short tuples, which puts the expected order and grouping in plain sight.
 */
import { expect, test } from 'vitest'
import { splitMentions } from '../../../common/mentions'
import type { TeamMessage } from '../../../main/team/records'
import { insertMention } from './mentions'
import { mergeMessages, type ThreadMessage, threadItems } from './thread/messages'

/**
 * Local noon on 5 March, as months count from 0. Half a day on either side keeps the minute
 * offsets below on the same calendar day.
 */
const NOON = new Date(2026, 2, 5, 12).getTime()
const MINUTE = 60_000

const said = (id: string, minute: number, more: Partial<ThreadMessage> = {}): ThreadMessage => ({
  id,
  conversationId: 'cnv',
  kind: 'text',
  authorId: 'ines',
  authorName: 'Ines',
  text: id,
  attachments: [],
  mentions: [],
  event: null,
  clientId: null,
  createdAt: new Date(NOON + minute * MINUTE).toISOString(),
  cursor: id,
  ...more,
})
const unsent = (id: string, minute: number) =>
  said(`local:${id}`, minute, { clientId: id, local: { status: 'sending', attachments: [] } })
const ids = (messages: TeamMessage[]) => messages.map(({ id }) => id)

test('what comes in takes its place in time, once', () => {
  // Unsent messages stay last although their minute 0 is the earliest, and a goes before b
  // although both have minute 1 and b was there first.
  const list = [said('b', 1), said('d', 3), unsent('mine', 0), unsent('next', 0)]
  const merged = mergeMessages(list, [said('a', 1), said('d', 3, { text: 'new' }), said('c', 2)])
  expect(ids(merged)).toEqual(['a', 'b', 'c', 'd', 'local:mine', 'local:next'])
  expect(merged[3]!.text).toBe('new')

  // The shared clientId lets e replace local:mine; merging it a second time changes nothing.
  const confirmed = said('e', 4, { clientId: 'mine' })
  const once = ['a', 'b', 'c', 'd', 'e', 'local:next']
  expect(ids(mergeMessages(merged, [confirmed]))).toEqual(once)
  expect(ids(mergeMessages(mergeMessages(merged, [confirmed]), [confirmed]))).toEqual(once)
})

test('nobody else can take the place of an unsent message', () => {
  const foreign = said('x', 4, { clientId: 'mine', authorId: 'mallory' })
  expect(ids(mergeMessages([unsent('mine', 0)], [foreign]))).toEqual(['x', 'local:mine'])
  // Three keys are one day label and two messages, so another author's repeated clientId must not
  // yield equal keys.
  const twice = [foreign, said('y', 5, { clientId: 'mine', authorId: 'mallory' })]
  expect(new Set(threadItems(twice, 'ines', NOON).map(({ key }) => key)).size).toBe(3)
})

test('messages of one author stand together until a pause, an event or another day', () => {
  // b follows a by 5 minutes and joins it; c follows b by 5.1 and shows its author again. d comes
  // a minute after an event, which also breaks the group.
  const messages = [
    said('first', -24 * 60),
    said('a', 0),
    said('b', 5),
    said('c', 10.1),
    said('done', 11, { kind: 'event' }),
    said('d', 12),
    said('e', 13, { authorId: 'rui' }),
  ]
  const shown = threadItems(messages, 'ines', NOON).map(item => {
    if (item.type === 'day') return item.label
    if (item.type === 'event') return 'event'
    return [item.message.id, item.showMeta, item.mine]
  })
  expect(shown).toEqual([
    'Yesterday',
    ['first', true, true],
    'Today',
    ['a', true, true],
    ['b', false, true],
    ['c', true, true],
    'event',
    ['d', true, true],
    ['e', true, false],
  ])
})

test('a message keeps its place on the screen when it is confirmed', () => {
  // Item 0 is the day label, so the message is item 1.
  const keyOf = (message: ThreadMessage) => threadItems([message], 'ines', NOON)[1]!.key
  expect(keyOf(unsent('mine', 0))).toBe(keyOf(said('e', 4, { clientId: 'mine' })))
})

// The longest name wins whatever its case, empty names are skipped, and characters such as + and (
// count literally.
test.each([
  ['Ask @ana maria, not @Ana!', ['Ana', 'Ana Maria', ''], ['Ask ', '[@ana maria]', ', not ', '[@Ana]', '!']],
  ['@Anabel', ['Ana'], ['[@Ana]', 'bel']],
  ['@C++ (x) and @Cxx', ['C++ (x)'], ['[@C++ (x)]', ' and @Cxx']],
  ['@Nobody', ['Ana'], ['@Nobody']],
  ['', ['Ana'], ['']],
  ['@Ana', [], ['@Ana']],
])('of %j with the members %j, the mentions are %j', (text, names, parts) => {
  expect(splitMentions(text, names).map(part => (part.mention ? `[${part.text}]` : part.text))).toEqual(parts)
})

test.each([
  ['hi @an|', 'hi @Ana Maria |'],
  ['@|', '@Ana Maria |'],
  ['hi| there', 'hi @Ana Maria | there'],
  ['one\n@a| two', 'one\n@Ana Maria | two'],
])('a mention chosen at %j gives %j', (before, after) => {
  // The bar sits exactly at the caret, so its index still holds once it is removed.
  const caret = before.indexOf('|')
  const { text, caret: at } = insertMention(before.replace('|', ''), caret, 'Ana Maria')
  expect(`${text.slice(0, at)}|${text.slice(at)}`).toBe(after)
})
