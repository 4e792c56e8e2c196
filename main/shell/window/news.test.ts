/*
 * Feeds `pushesOf` successive values of one channel, and checks how short the later messages are
 * and which objects the remembered copy shares with the caller.
 */
import { expect, test } from 'vitest'
import { pushesOf } from './news'

test('a push costs what is new in it, however long the whole is', () => {
  const { next } = pushesOf()
  const line = (at: number) => ({ t: '14:03:59', level: 'info', text: `GET /tickets/${at} answered 200` })
  const findings = Array.from({ length: 300 }, (_, at) => ({ id: `fnd_${at}`, title: 'x'.repeat(500) }))
  const sent = Array.from({ length: 50 }, (_, at) => {
    const lines = Array.from({ length: 400 }, (_, line_) => line(10 * at + line_))
    const checks = [{ findings, sub: `${at} files read` }, { findings }]
    return JSON.stringify(next('stage', { checks, live: { lines } })).length
  })
  // 300 titles of 500 characters, held twice, already make 300,000.
  expect(sent[0]).toBeGreaterThan(300_000)
  // Each later push only adds ten lines of about 70 characters and a new `sub`; the findings
  // compare as equal.
  expect(Math.max(...sent.slice(1))).toBeLessThan(1500)
})

test('what can’t change any more is not looked at again', () => {
  const { next, again } = pushesOf()
  const said = Array.from({ length: 100 }, (_, at) => Object.freeze({ id: at, text: 'x'.repeat(50) }))
  next('stage', { said })
  next('stage', { said: [...said, { id: 100, text: 'y' }] })
  const { value } = again('stage') as { value: { said: unknown[] } }
  // `toBe` wants the very same object: a frozen entry stands in the copy itself.
  expect(value.said[7]).toBe(said[7])
  expect(value.said[100]).toEqual({ id: 100, text: 'y' })
})
