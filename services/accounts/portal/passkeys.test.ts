import { createHash, createPublicKey, generateKeyPairSync, sign } from 'node:crypto'
import { isoCBOR } from '@simplewebauthn/server/helpers'
import { expect, test } from 'vitest'
import { testHouse } from '../../for-tests'
import { portalAddress } from '../../house'
import { addAccount, makeLink, useLink } from '../links'
import { openSession } from '../sessions'
import { toAccount } from '../sign-in'
import { connections } from './connections'
import { acceptPasskey, NewPasskey, PasskeyAnswer, passkeyUses } from './passkeys'
import { portalApi } from './portal-api'

const ORIGIN = 'http://localhost:4000'
const sha256 = (data: Buffer | string) => createHash('sha256').update(data).digest()

/** A key in the form that devices use: COSE, a table whose names are numbers (RFC 9053). `info` is its SubjectPublicKeyInfo in base64. */
function readKey(info: string): Uint8Array<ArrayBuffer> {
  const key = createPublicKey({ key: Buffer.from(info, 'base64'), format: 'der', type: 'spki' }).export({
    format: 'jwk',
  })
  const part = (name: 'x' | 'y' | 'n' | 'e') => new Uint8Array(Buffer.from(key[name] ?? '', 'base64url'))
  // For each type of key: its number, the number of its algorithm,
  // and its parts. The first part of EC and OKP is their curve.
  const contents: Record<string, (number | Uint8Array)[]> = {
    EC: [2, -7, 1, part('x'), part('y')],
    OKP: [1, -8, 6, part('x')],
    RSA: [3, -257, part('n'), part('e')],
  }
  const [type = 0, algorithm = 0, ...parts] = contents[key.kty ?? ''] ?? []

  // The type is called 1, the algorithm 3, and the parts -1, -2 and so on.
  const coseKey = new Map<number, number | Uint8Array>().set(1, type).set(3, algorithm)
  for (const [index, value] of parts.entries()) coseKey.set(-1 - index, value)
  return isoCBOR.encode(coseKey)
}

/** Flags of a device: somebody was there, and has proved who they are. */
const PRESENT_AND_VERIFIED = 0x05
const HAS_NEW_PASSKEY = 0x40

interface DeviceFacts {
  host?: string
  flags?: number
  uses?: number
  newPasskey?: { id: string; key: Uint8Array }
}

/**
 * What a device says of itself: the hash of the site's name, its flags, how often the passkey has signed, and the
 * passkey itself when it is new.
 */
function deviceData({
  host = 'localhost',
  flags = PRESENT_AND_VERIFIED,
  uses = 0,
  newPasskey,
}: DeviceFacts = {}): Buffer<ArrayBuffer> {
  const head = Buffer.alloc(37)
  sha256(host).copy(head)
  head.writeUInt8(newPasskey ? flags | HAS_NEW_PASSKEY : flags, 32)
  head.writeUInt32BE(uses, 33)
  if (!newPasskey) return head

  const modelOfDevice = Buffer.alloc(16)
  const id = Buffer.from(newPasskey.id, 'base64url')
  const idLength = Buffer.alloc(2)
  idLength.writeUInt16BE(id.length)
  return Buffer.concat([head, modelOfDevice, idLength, id, newPasskey.key])
}

/** The answer for a passkey with this id, as the account pages send it. */
const pageAnswer = (id: string, parts: Record<string, Uint8Array>) => ({
  id,
  rawId: id,
  type: 'public-key' as const,
  clientExtensionResults: {},
  response: Object.fromEntries(
    Object.entries(parts).map(([name, bytes]) => [name, Buffer.from(bytes).toString('base64url')]),
  ),
})

/** What a device sends for a new passkey, without proof of who made the device. */
const attestation = (authData: Buffer<ArrayBuffer>) =>
  isoCBOR.encode(
    new Map<string, string | Uint8Array | Map<string, string>>([
      ['fmt', 'none'],
      ['attStmt', new Map<string, string>()],
      ['authData', new Uint8Array(authData)],
    ]),
  )

/** What the browser adds: for which challenge and on which page somebody has answered. */
const browserData = (changes = {}) =>
  Buffer.from(JSON.stringify({ type: 'webauthn.get', challenge: 'asked', origin: ORIGIN, ...changes }))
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
    const store = (id: string, idInDevice = id) => {
      const attestationObject = attestation(
        deviceData({ newPasskey: { id: idInDevice, key: readKey(spki) }, uses: 1 }),
      )
      const clientDataJSON = browserData({ type: 'webauthn.create' })
      return acceptPasskey(NewPasskey.parse(pageAnswer(id, { clientDataJSON, attestationObject })), question)
    }
    const stored = await store('AQID')
    expect(stored).toMatchObject({ id: 'AQID', uses: 1 })
    expect(await store('AQID', 'AQIE')).toBeNull()

    const answer = (authenticatorData: Buffer<ArrayBuffer>, clientDataJSON = browserData()) => ({
      clientDataJSON,
      authenticatorData,
      signature: sign(
        name === 'Ed25519' ? null : 'sha256',
        Buffer.concat([authenticatorData, sha256(clientDataJSON)]),
        privateKey,
      ),
    })
    const uses = (parts: ReturnType<typeof answer>, passkey = stored) =>
      passkey && passkeyUses(PasskeyAnswer.parse(pageAnswer('AQID', parts)), passkey, question)
    expect(await uses(answer(deviceData({ uses: 2 })))).toBe(2)

    const good = answer(deviceData({ uses: 2 }))
    const refused = {
      'made for another site': answer(
        deviceData({ uses: 2 }),
        browserData({ origin: 'http://localhost:4001' }),
      ),
      'bound to another name': answer(deviceData({ uses: 2, host: 'example.com' })),
      'for a challenge that was not asked': answer(
        deviceData({ uses: 2 }),
        browserData({ challenge: 'old' }),
      ),
      'of the making of a passkey': answer(deviceData({ uses: 2 }), browserData({ type: 'webauthn.create' })),
      'inside a foreign page': answer(deviceData({ uses: 2 }), browserData({ crossOrigin: true })),
      'without proof of the person': answer(deviceData({ uses: 2, flags: 0x01 })),
      'of a copy that fell behind': answer(deviceData({ uses: 1 })),
      'signed over something else': { ...good, authenticatorData: deviceData({ uses: 3 }) },
      'not readable': { ...good, clientDataJSON: Buffer.from('{') },
    }
    for (const [why, parts] of Object.entries(refused)) expect(await uses(parts), why).toBeNull()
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
  const passkey = pageAnswer('AQID', {
    clientDataJSON: browserData({ type: 'webauthn.create', origin, challenge }),
    attestationObject: attestation(deviceData({ newPasskey: { id: 'AQID', key } })),
  })
  // The server reads the body once it knows who sends it. Meanwhile they get a new password.
  const body = new ReadableStream(
    {
      pull: async controller => {
        const link = (await makeLink(house, email, 60_000)).split('/').pop() ?? ''
        await useLink(house, link, { email: null, password: 'the new one' })
        controller.enqueue(Buffer.from(JSON.stringify(passkey)))
        controller.close()
      },
    },
    { highWaterMark: 0 },
  )
  const init: RequestInit & { duplex: 'half' } = { method: 'POST', headers, body, duplex: 'half' }
  expect((await portal.request('/passkeys', init)).status).toBe(401)
  expect(await house.db.selectFrom('passkeys').select('id').execute()).toEqual([])
})
