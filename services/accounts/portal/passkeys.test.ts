import { createHash, generateKeyPairSync, sign } from 'node:crypto'
import { isoCBOR } from '@simplewebauthn/server/helpers'
import { expect, test } from 'vitest'
import { testHouse } from '../../for-tests'
import { portalAddress } from '../../house'
import { addAccount, makeLink, useLink } from '../links'
import { openSession } from '../sessions'
import { toAccount } from '../sign-in'
import { connections } from './connections'
import { acceptPasskey, NewPasskey, PasskeyAnswer, passkeyUses, readKey } from './passkeys'
import { portalApi } from './portal-api'

const ORIGIN = 'http://localhost:4000'
const sha256 = (data: Buffer | string) => createHash('sha256').update(data).digest()

const PRESENT_AND_VERIFIED = 0x05
/** `made`: a new passkey, with its key. */
const device = (
  given: { host?: string; flags?: number; uses?: number; made?: { id: string; key: Uint8Array } } = {},
): Buffer<ArrayBuffer> => {
  const { host = 'localhost', flags = PRESENT_AND_VERIFIED, uses = 0, made } = given
  const head = Buffer.alloc(37)
  sha256(host).copy(head)
  head.writeUInt8(made ? flags | 0x40 : flags, 32)
  head.writeUInt32BE(uses, 33)
  if (!made) return head
  const credential = Buffer.from(made.id, 'base64url')
  const length = Buffer.alloc(2)
  length.writeUInt16BE(credential.length)
  return Buffer.concat([head, Buffer.alloc(16), length, credential, made.key])
}
/** As the account pages send it. */
const sent = (id: string, parts: Record<string, Uint8Array>) => ({
  id,
  rawId: id,
  type: 'public-key' as const,
  clientExtensionResults: {},
  response: Object.fromEntries(
    Object.entries(parts).map(([name, bytes]) => [name, Buffer.from(bytes).toString('base64url')]),
  ),
})
const attested = (authData: Buffer<ArrayBuffer>) =>
  isoCBOR.encode(
    new Map<string, string | Uint8Array | Map<string, string>>([
      ['fmt', 'none'],
      ['attStmt', new Map<string, string>()],
      ['authData', new Uint8Array(authData)],
    ]),
  )
const client = (given = {}) =>
  Buffer.from(JSON.stringify({ type: 'webauthn.get', challenge: 'asked', origin: ORIGIN, ...given }))
const question = { origin: ORIGIN, takeChallenge: async (challenge: string) => challenge === 'asked' }

const kinds = {
  'P-256': generateKeyPairSync('ec', { namedCurve: 'P-256' }),
  Ed25519: generateKeyPairSync('ed25519'),
  RSA: generateKeyPairSync('rsa', { modulusLength: 2048 }),
}

test.each(Object.entries(kinds))(
  'a %s passkey is stored and recognised',
  async (name, { publicKey, privateKey }) => {
    const spki = publicKey.export({ type: 'spki', format: 'der' }).toString('base64')
    const make = (id: string, named = id) => {
      const attestationObject = attested(device({ made: { id: named, key: readKey(spki) }, uses: 1 }))
      const clientDataJSON = client({ type: 'webauthn.create' })
      return acceptPasskey(NewPasskey.parse(sent(id, { clientDataJSON, attestationObject })), question)
    }
    const stored = await make('AQID')
    expect(stored).toMatchObject({ id: 'AQID', uses: 1 })
    expect(await make('AQID', 'AQIE')).toBeNull()

    const answer = (authenticatorData: Buffer<ArrayBuffer>, clientDataJSON = client()) => ({
      clientDataJSON,
      authenticatorData,
      signature: sign(
        name === 'Ed25519' ? null : 'sha256',
        Buffer.concat([authenticatorData, sha256(clientDataJSON)]),
        privateKey,
      ),
    })
    const uses = (given: ReturnType<typeof answer>, known = stored) =>
      known && passkeyUses(PasskeyAnswer.parse(sent('AQID', given)), known, question)
    expect(await uses(answer(device({ uses: 2 })))).toBe(2)
    // As earlier versions have stored it.
    expect(await uses(answer(device({ uses: 2 })), { id: 'AQID', publicKey: spki, uses: 1 })).toBe(2)

    const good = answer(device({ uses: 2 }))
    const refused = {
      'made for another site': answer(device({ uses: 2 }), client({ origin: 'http://localhost:4001' })),
      'bound to another name': answer(device({ uses: 2, host: 'example.com' })),
      'for a challenge that was not asked': answer(device({ uses: 2 }), client({ challenge: 'old' })),
      'of the making of a passkey': answer(device({ uses: 2 }), client({ type: 'webauthn.create' })),
      'inside a foreign page': answer(device({ uses: 2 }), client({ crossOrigin: true })),
      'without proof of the person': answer(device({ uses: 2, flags: 0x01 })),
      'of a copy that fell behind': answer(device({ uses: 1 })),
      'signed over something else': { ...good, authenticatorData: device({ uses: 3 }) },
      'not readable': { ...good, clientDataJSON: Buffer.from('{') },
    }
    for (const [what, given] of Object.entries(refused)) expect(await uses(given), what).toBeNull()
  },
)

test('a passkey that was on its way when its owner got a new password doesn’t arrive', async () => {
  const { house } = await testHouse({ embedded: false })
  const email = 'ines@example.com'
  const session = await openSession(
    house,
    toAccount(await addAccount(house.db, email, '', house.now())),
    'portal',
  )
  const origin = portalAddress(house)
  const headers = { origin, authorization: `Bearer ${session?.idToken}` }
  const portal = portalApi(house, connections(house))
  const question = await portal.request('/passkeys/question', { method: 'POST', headers })
  const { challenge } = (await question.json()).data
  const key = readKey(kinds['P-256'].publicKey.export({ type: 'spki', format: 'der' }).toString('base64'))
  const passkey = sent('AQID', {
    clientDataJSON: client({ type: 'webauthn.create', origin, challenge }),
    attestationObject: attested(device({ made: { id: 'AQID', key } })),
  })
  // Read only once it is known who sends it.
  const body = new ReadableStream(
    {
      pull: async sent => {
        const link = (await makeLink(house, email, 60_000)).split('/').pop() ?? ''
        await useLink(house, link, { email: null, password: 'the new one' })
        sent.enqueue(Buffer.from(JSON.stringify(passkey)))
        sent.close()
      },
    },
    { highWaterMark: 0 },
  )
  const init: RequestInit & { duplex: 'half' } = { method: 'POST', headers, body, duplex: 'half' }
  expect((await portal.request('/passkeys', init)).status).toBe(401)
  expect(await house.db.selectFrom('passkeys').select('id').execute()).toEqual([])
})
