/*
 * Checks that one server address fills in the others in place, that links get just the listed
 * settings, and that unusable addresses throw.
 */
import { expect, test } from 'vitest'
import { addressesAt, TEAM_IDENTITY_PATH } from '../services/addresses'
import { findTeamServer, settingsForLinks } from './team-server'

test('one address leads to all of a team’s server, also when a link starts the application', () => {
  const env = {
    PLOVIN_SERVICES_ADDRESS: 'https://plovin.example.com/',
    PLOVIN_DOCS_URL: 'https://wiki.example.com',
  }
  // Built from the origin, without the trailing slash; the wiki's address comes last because one
  // already set stays.
  const all = {
    ...addressesAt('https://plovin.example.com', TEAM_IDENTITY_PATH, { isEmbedded: false }),
    PLOVIN_DOCS_URL: 'https://wiki.example.com',
  }
  findTeamServer(env)
  expect(env).toMatchObject(all)
  // PATH isn't on the list, and a blank value counts as unset, so both drop out.
  expect(settingsForLinks({ ...env, PATH: '/bin', PLOVIN_BROWSER: ' ' })).toEqual(all)
})

test.each(['plovin.example.com', 'https://example.com/plovin', 'ftp://example.com'])(
  '%s is no server',
  given =>
    expect(() => findTeamServer({ PLOVIN_SERVICES_ADDRESS: given })).toThrow(`is ${given}. Use the address`),
)
