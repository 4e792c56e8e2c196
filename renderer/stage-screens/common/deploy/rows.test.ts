/*
 * Checks on literal values how stored ports and hosts become rows of text, and how typed rows
 * become what is sent.
 */
import { expect, test } from 'vitest'
import { digits, extraHostRows, extraHostValues, portRows, portsLabel, portValues } from './rows'

test('ports are typed as digits, and sent without empty rows', () => {
  const ports = [
    { container: 3000, host: 8080 },
    { container: 9229, host: 9229 },
  ]
  expect(portsLabel(ports)).toBe('3000→8080, 9229→9229')
  expect(portRows(ports)[0]).toEqual({ container: '3000', host: '8080' })
  expect(['80a80 9', '1234567'].map(digits)).toEqual(['80809', '12345'])
  // Trimming comes before the check for emptiness, so the second row goes; the first stays, as one
  // filled side is enough.
  const typed = [
    { container: '3000', host: '' },
    { container: '', host: ' ' },
    { container: ' 9229 ', host: '9229' },
  ]
  expect(portValues(typed)).toEqual([
    { container: '3000', host: '' },
    { container: '9229', host: '9229' },
  ])
})

test('an extra host’s address keeps its own colons', () => {
  // Only the first colon separates: "fd00::5" is joined together again, and "cache", which has
  // none, gets an empty address.
  const rows = extraHostRows(['db:fd00::5', 'cache'])
  expect(rows).toEqual([
    { host: 'db', ip: 'fd00::5' },
    { host: 'cache', ip: '' },
  ])
  expect(extraHostValues([rows[0]!, { host: ' api ', ip: ' host-gateway ' }, { host: ' ', ip: '' }])).toEqual(
    ['db:fd00::5', 'api:host-gateway'],
  )
})
