// Draws the celebration's picture: Mr. Wobbo, a pudding of good manners, takes his tea at 100 km/h.
// node scripts/celebration/footage.mjs

import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import sharp from 'sharp'

const WIDTH = 1958
const HEIGHT = 976
const FRAMES = 94
const FRAME_MS = 60
const LOOP = (FRAMES * FRAME_MS) / 1000

const INK = '#0b0b0f'
const RED = '#ff1f2d'
const CUSTARD = '#ffd83d'

// The loop begins where he is highest, because a still picture shows its first moment.
const TAKE_OFF = 5.14
const AIRBORNE = 1.02
const LANDING = TAKE_OFF + AIRBORNE - LOOP
const RAMP_SPEED = 9600 / LOOP

const CENTRE = 985
const ROAD = 812

const wrap = (value, length) => ((value % length) + length) % length
const since = (moment, t) => wrap(t - moment, LOOP)
const number = value => value.toFixed(1)
const mix = (a, b, part) => a + (b - a) * part
const smooth = part => part * part * (3 - 2 * part)
const wave = (t, cycles, phase = 0) => Math.sin(2 * Math.PI * ((cycles * t) / LOOP + phase))

/** A value that eases from one [second, value] to the next, and round again. */
const track = points => t => {
  const next = points.findIndex(([at]) => at > t)
  const [to, b] = next < 0 ? [points[0][0] + LOOP, points[0][1]] : points[next]
  const [from, a] =
    next === 0 ? [points.at(-1)[0] - LOOP, points.at(-1)[1]] : points.at(next < 0 ? -1 : next - 1)
  return mix(a, b, smooth((t - from) / (to - from)))
}

const random = seed => wrap(Math.sin(seed * 127.1 + 11.7) * 43758.5453, 1)

const thrown = (t, height, seconds) => {
  const part = since(TAKE_OFF, t) / seconds
  return part < 1 ? 4 * height * part * (1 - part) : 0
}

const snailAt = track([
  [0, -280],
  [2.1, -280],
  [3.0, 1290],
  [4.0, 1440],
  [4.7, 2300],
  [4.71, -280],
])
const calm = track([
  [0.95, 0],
  [1.25, 1],
  [2.35, 1],
  [2.5, 0],
])
const alarm = track([
  [0, 1],
  [0.55, 1],
  [0.9, 0],
  [2.5, 0],
  [2.75, 0.75],
  [3.7, 0.6],
  [4.0, 0],
  [5.05, 0],
  [5.2, 1],
])
const anger = track([
  [3.8, 0],
  [4.15, 1],
  [5.0, 1],
  [5.15, 0],
])

/** Everything about the pudding at one moment, and where a point of it is: u from -1 to 1 across, v from 0 to 1 up. */
function pudding(t) {
  const landed = since(LANDING, t)
  const cherryBack = since(TAKE_OFF + 1.3 - LOOP, t)
  const jump = thrown(t, 112, AIRBORNE)
  const squash =
    (jump > 0 ? 0.1 : -0.36 * Math.exp(-2.3 * landed) * Math.cos(14 * landed)) -
    0.07 * Math.exp(-4 * cherryBack) * Math.cos(17 * cherryBack) +
    0.02 * wave(t, 13)
  const lean =
    0.16 * wave(t, 9) +
    (jump > 0 ? -0.1 : 0.75 * Math.exp(-1.7 * landed) * Math.sin(11 * landed)) -
    0.5 * anger(t)
  const base = ROAD - 88 - jump
  const place = (u, v) => {
    const shoulder = v > 0.86 ? 1 - 0.2 * ((v - 0.86) / 0.14) ** 2 : 1
    const half = (250 - 76 * v + 14 * Math.sin(Math.PI * v)) * shoulder * (1 - 0.55 * squash)
    const drift = lean * 105 * v ** 1.5 + 9 * Math.sin(4.6 * v - 2 * Math.PI * ((13 * t) / LOOP)) * v
    const dome = v > 0.5 ? -20 * (1 - u * u) * ((v - 0.5) * 2) ** 3 : 18 * (1 - u * u) * (1 - 2 * v)
    return [CENTRE + u * half + drift, base - 405 * v * (1 + squash) + dome]
  }
  return { t, jump, squash, lean, base, place }
}

const steps = (from, to, count) => Array.from({ length: count + 1 }, (_, i) => mix(from, to, i / count))
const outline = points => `M${points.map(([x, y]) => `${number(x)} ${number(y)}`).join('L')}Z`

function body({ place }) {
  const drip = u => 0.79 - 0.085 * (1 + Math.cos(u * 9.6 + 0.7)) - 0.05 * Math.cos(u * 4)
  const all = [
    ...steps(0, 1, 24).map(v => place(-1, v)),
    ...steps(-1, 1, 16).map(u => place(u, 1)),
    ...steps(1, 0, 24).map(v => place(1, v)),
    ...steps(1, -1, 16).map(u => place(u, 0)),
  ]
  const shade = [
    ...steps(0, 1, 16).map(v => place(1, v)),
    ...steps(1, 0, 16).map(v => place(0.66 - 0.1 * v, v)),
  ]
  const caramel = [
    ...steps(drip(-1), 1, 8).map(v => place(-1, v)),
    ...steps(-1, 1, 16).map(u => place(u, 1)),
    ...steps(1, drip(1), 8).map(v => place(1, v)),
    ...steps(1, -1, 60).map(u => place(u, drip(u))),
  ]
  const shine = [
    ...steps(-0.7, -0.25, 8).map(u => place(u, 0.94)),
    ...steps(-0.25, -0.7, 8).map(u => place(u, 0.89)),
  ]
  return `<path d="${outline(all)}" fill="${CUSTARD}"/>
    <path d="${outline(shade)}" fill="#ffb01f"/>
    <path d="${outline(caramel)}" fill="#8f2f12" stroke="${INK}" stroke-width="8" stroke-linejoin="round"/>
    <path d="${outline(shine)}" fill="#ffb98a" stroke="#ffb98a" stroke-width="8" stroke-linejoin="round"/>
    <path d="${outline(all)}" fill="none" stroke="${INK}" stroke-width="15" stroke-linejoin="round"/>`
}

function face({ t, place, lean }) {
  const fright = alarm(t)
  const rage = anger(t)
  const rest = calm(t)
  const tilt = lean * 9
  const snail = snailAt(t)
  const watches = snail > -200 && snail < 2200 && rest < 0.5
  const look = watches
    ? [Math.max(-1, Math.min(1, (snail - CENTRE) / 320)) * 19, 17]
    : [6, fright > 0.5 ? 0 : 4]
  const eye = (side, u) => {
    const [x, y] = place(u, 0.56)
    const brow = `<path d="M-44 ${number(-70 - 30 * fright + 22 * rage)} q44 -22 88 0" transform="rotate(${number(side * (24 * rage - 14 * fright))} 0 -70)"
      fill="none" stroke="${INK}" stroke-width="17" stroke-linecap="round"/>`
    const open =
      rest > 0.5
        ? `<path d="M-40 4 q40 34 80 0" fill="none" stroke="${INK}" stroke-width="13" stroke-linecap="round"/>`
        : `<ellipse rx="${number(47 + 8 * fright)}" ry="${number((55 + 16 * fright) * (1 - 0.28 * rage))}" fill="#fff" stroke="${INK}" stroke-width="10"/>
           <circle cx="${number(look[0])}" cy="${number(look[1])}" r="${number(21 - 9 * fright)}" fill="${INK}"/>
           <circle cx="${number(look[0] - 6)}" cy="${number(look[1] - 7)}" r="${number(6 - 3 * fright)}" fill="#fff"/>`
    return `<g transform="translate(${number(x)} ${number(y)}) rotate(${number(tilt)})">${brow}${open}</g>`
  }
  const cheek = u => {
    const [x, y] = place(u, 0.38)
    return `<ellipse cx="${number(x)}" cy="${number(y)}" rx="36" ry="23" fill="#ff7d5c"/>`
  }
  const [lipX, lipY] = place(0.02, 0.37)
  const [mouthX, mouthY] = place(0.02, 0.235)
  const [tieX, tieY] = place(0, 0.045)
  const flap = 7 * wave(t, 23)
  const scream = Math.max(0, fright - 0.25)
  const mouth =
    scream > 0.05
      ? `<ellipse cy="8" rx="${number(26 + 34 * scream)}" ry="${number(12 + 52 * scream)}" fill="#5c0b18" stroke="${INK}" stroke-width="10"/>
         <ellipse cy="${number(12 + 34 * scream)}" rx="${number(16 + 18 * scream)}" ry="${number(5 + 16 * scream)}" fill="#ff5b6b"/>`
      : `<path d="M-24 ${rage > 0.5 ? 12 : 0} q24 ${rage > 0.5 ? -18 : 20} 48 0" fill="none" stroke="${INK}" stroke-width="11" stroke-linecap="round"/>`
  return `${cheek(-0.72)}${cheek(0.72)}${eye(1, -0.33)}${eye(-1, 0.36)}
    <g transform="translate(${number(mouthX)} ${number(mouthY)}) rotate(${number(tilt)})">${mouth}</g>
    <g transform="translate(${number(lipX)} ${number(lipY - 12 * scream)}) rotate(${number(tilt)})">
      <path d="M0 -14 C24 -38 62 -26 84 -4 C100 12 122 6 124 ${number(-18 - flap)} C146 10 122 44 84 38 C48 34 22 26 0 8
        C-22 26 -48 34 -84 38 C-122 44 -146 10 -124 ${number(-18 + flap)} C-122 6 -100 12 -84 -4 C-62 -26 -24 -38 0 -14Z" fill="${INK}"/>
      <path d="M24 -14 q28 -6 46 12" fill="none" stroke="#55556a" stroke-width="6" stroke-linecap="round"/>
    </g>
    <g transform="translate(${number(tieX)} ${number(tieY)})" fill="${RED}" stroke="${INK}" stroke-width="9" stroke-linejoin="round">
      <path d="M0 0 L-62 -32 L-62 32Z M0 0 L62 -32 L62 32Z"/><circle r="17"/>
    </g>`
}

function cherry({ t, jump, place }) {
  const [x, y] = place(0, 1)
  const lift = Math.max(0, thrown(t, 205, 1.3) - jump)
  return `<g transform="translate(${number(x + lift * 0.16)} ${number(y - 30 - lift)}) rotate(${number(lift * 0.9)})" stroke="${INK}" stroke-width="10" stroke-linecap="round">
    <path d="M2 -30 C8 -66 28 -80 52 -84" fill="none"/>
    <circle r="41" fill="${RED}"/><path d="M-20 -10 q4 -14 18 -16" stroke="#fff" fill="none" stroke-width="9"/></g>`
}

function arms({ t, jump, place }) {
  const up = Math.min(1, jump / 60)
  const sip = calm(t)
  const [rightX, rightY] = place(0.95, 0.36)
  const [leftX, leftY] = place(-0.95, 0.36)
  const handX = mix(mix(rightX + 122, rightX + 62, sip), rightX + 140, up)
  const handY = mix(mix(rightY - 22, rightY - 64, sip), rightY - 120, up) + 5 * wave(t, 11)
  const otherX = mix(leftX - 74, leftX - 150, up)
  const otherY = mix(leftY + 62, leftY - 130, up) + 14 * up * wave(t, 17)
  const tea = Math.max(0, thrown(t, 210, 1.22) - jump)
  const arm = (x, y, bendX, bendY, toX, toY) =>
    `<path d="M${number(x)} ${number(y)} Q${number(bendX)} ${number(bendY)} ${number(toX)} ${number(toY)}" fill="none" stroke="${INK}" stroke-width="18" stroke-linecap="round"/>`
  const glove = (x, y) =>
    `<circle cx="${number(x)}" cy="${number(y)}" r="29" fill="#fff" stroke="${INK}" stroke-width="10"/>`
  const steam = [0, 1]
    .map(
      i =>
        `<path d="M${24 + i * 30} -66 q-16 -18 0 -34 t0 -34" fill="none" stroke="#fff" stroke-width="9" stroke-linecap="round"/>`,
    )
    .join('')
  return `${arm(leftX, leftY, leftX - 96, mix(leftY + 6, leftY - 10, up), otherX, otherY)}${glove(otherX, otherY)}
    ${arm(rightX, rightY, rightX + 78, rightY + 58, handX, handY)}
    <g transform="translate(${number(handX + 12)} ${number(handY - 6)})">
      ${tea < 8 ? steam : ''}
      <g transform="translate(40 ${number(-62 - tea)})">${tea < 8 ? '' : `<path d="M0 -52 C34 -14 44 4 30 28 C14 48 -22 46 -34 22 C-40 2 -22 -20 0 -52Z M52 -30 a13 13 0 1 0 1 0Z M-50 -58 a10 10 0 1 0 1 0Z" fill="#c65a1e" stroke="${INK}" stroke-width="9"/>`}</g>
      <path d="M84 -38 q44 -2 34 28 q-12 26 -46 18" fill="none" stroke="${INK}" stroke-width="13"/>
      <path d="M-14 -54 H94 Q94 22 40 24 Q-14 22 -14 -54Z" fill="#fff" stroke="${INK}" stroke-width="10" stroke-linejoin="round"/>
      <path d="M-8 -26 H88" stroke="${RED}" stroke-width="12"/>
    </g>
    ${glove(handX, handY)}
    <path d="M${number(handX - 16)} ${number(handY - 22)} l-16 -30" stroke="${INK}" stroke-width="24" stroke-linecap="round"/>
    <path d="M${number(handX - 16)} ${number(handY - 22)} l-16 -30" stroke="#fff" stroke-width="8" stroke-linecap="round"/>`
}

/** A plate on a skateboard, driven by a shaken bottle of lemonade. */
function vehicle({ t, jump, base }) {
  const angle = jump > 0 ? -5 : 0
  const wheel = x =>
    `<g transform="translate(${x} 58) rotate(${number((t / LOOP) * 360 * 31)})" stroke="${INK}" stroke-width="10">
      <circle r="33" fill="#00e5ff"/><path d="M0 -14 V14 M-14 0 H14" stroke-width="8"/></g>`
  const power = 1 + 0.9 * anger(t)
  const foam = Array.from({ length: 13 }, (_, i) => {
    const age = wrap((t / LOOP) * 9 + random(i), 1)
    const x = -440 - age * 470 * power
    const y = -58 + (random(i + 40) - 0.5) * 190 * age * power - 26 * age
    return `<circle cx="${number(x)}" cy="${number(y)}" r="${number((20 + 62 * Math.sin(Math.PI * Math.min(1, age * 0.9 + 0.1))) * (0.6 + 0.5 * random(i + 80)) * Math.sqrt(power))}"/>`
  }).join('')
  return `<g transform="translate(${CENTRE} ${number(base)}) rotate(${angle})">
    <g fill="#fff" stroke="${INK}" stroke-width="14">${foam}</g><g fill="#fff">${foam}</g>
    <g stroke="${INK}" stroke-width="10" stroke-linejoin="round">
      <path d="M-236 -104 H-352 Q-384 -100 -398 -78 H-442 V-38 H-398 Q-384 -16 -352 -12 H-236Z" fill="#1fc978"/>
      <path d="M-340 -104 V-12 H-272 V-104Z" fill="#fff6e5"/>
      <path d="M-306 -80 l9 17 19 3 -14 13 4 19 -18 -9 -17 9 3 -19 -14 -13 19 -3Z" fill="${RED}" stroke-width="5"/>
    </g>
    <path d="M-420 2 Q-372 34 -320 34 H320 Q372 34 420 -10" fill="none" stroke="${INK}" stroke-width="44" stroke-linecap="round"/>
    <path d="M-420 2 Q-372 34 -320 34 H320 Q372 34 420 -10" fill="none" stroke="${RED}" stroke-width="24" stroke-linecap="round"/>
    ${wheel(-250)}${wheel(250)}
    <ellipse cy="6" rx="318" ry="30" fill="#dfe9f5" stroke="${INK}" stroke-width="10"/>
    <ellipse cy="2" rx="262" ry="18" fill="#aebfd4"/>
  </g>`
}

/** He overtakes. */
function snail(t) {
  const x = snailAt(t)
  if (x < -270 || x > 2250) return ''
  const hop = Math.abs(8 * wave(t, 29))
  const puffs = [0, 1, 2]
    .map(i => {
      const age = wrap((t / LOOP) * 14 + i / 3, 1)
      return `<circle cx="${number(-190 - 150 * age)}" cy="${number(-24 - 34 * age)}" r="${number(12 + 22 * age)}"/>`
    })
    .join('')
  const stalk = (toX, toY) =>
    `<path d="M132 -66 Q${toX - 14} ${toY + 50} ${toX} ${toY}" fill="none" stroke="${INK}" stroke-width="30" stroke-linecap="round"/>
     <path d="M132 -66 Q${toX - 14} ${toY + 50} ${toX} ${toY}" fill="none" stroke="#7df5c0" stroke-width="13" stroke-linecap="round"/>`
  const eye = (atX, atY) =>
    `<g transform="translate(${atX} ${atY})"><circle r="28" fill="#fff" stroke="${INK}" stroke-width="9"/>
      <circle cx="-10" cy="6" r="10" fill="${INK}"/><path d="M-28 -3 A28 28 0 0 1 28 -3Z" fill="#7df5c0" stroke="${INK}" stroke-width="8"/></g>`
  return `<g transform="translate(${number(x)} ${number(918 - hop)})">
    <g fill="#fff" stroke="${INK}" stroke-width="8">${puffs}</g>
    ${stalk(122, -176)}${stalk(188, -164)}
    <path d="M-178 0 Q-120 -56 0 -56 Q70 -56 96 -92 Q140 -126 176 -88 Q204 -44 164 -10 Q150 2 110 2Z" fill="#7df5c0" stroke="${INK}" stroke-width="12" stroke-linejoin="round"/>
    <path d="M142 -36 q24 8 40 -14" fill="none" stroke="${INK}" stroke-width="9" stroke-linecap="round"/>
    ${eye(122, -184)}${eye(188, -170)}
    <circle cx="-32" cy="-112" r="92" fill="#ff2bd6" stroke="${INK}" stroke-width="12"/>
    <circle cx="-32" cy="-112" r="55" fill="#fff" stroke="${INK}" stroke-width="9"/>
    <path d="M-54 -138 H-10 L-36 -82" fill="none" stroke="${INK}" stroke-width="16" stroke-linejoin="round" stroke-linecap="round"/>
  </g>`
}

function land(t) {
  const part = t / LOOP
  const hills = (count, passes, y, height, colour) => {
    const period = WIDTH / count
    const shift = wrap(part * passes, 1) * period
    const path = Array.from({ length: count + 1 }, (_, i) => {
      const x = number(i * period - shift)
      return `M${x} ${y} q${number(period / 2)} ${-2 * height} ${number(period)} 0Z`
    }).join('')
    return `<path d="${path}" fill="${colour}"/>`
  }
  const passing = (period, passes, offset, draw) => {
    const shift = wrap(part * passes, 1) * period
    const places = []
    for (let x = offset - shift - period; x < WIDTH + 300; x += period) {
      if (x > -300) places.push(x)
    }
    return places.map(x => `<g transform="translate(${number(x)} 0)">${draw}</g>`).join('')
  }
  const lolly = `<path d="M0 440 V742" stroke="#fff" stroke-width="20"/><circle cy="420" r="92" fill="#ff2bd6"/>
    <path d="M0 420 m-52 0 a52 52 0 0 1 104 0 a34 34 0 0 1 -68 0 a16 16 0 0 1 32 0" fill="none" stroke="#fff" stroke-width="17"/>`
  const sign = `<path d="M0 430 V742" stroke="${INK}" stroke-width="20"/><circle cy="380" r="112" fill="#fff" stroke="${RED}" stroke-width="30"/>
    <path d="M-62 336 V424 M-74 350 L-62 336" stroke="${INK}" stroke-width="20" fill="none"/>
    <ellipse cx="-16" cy="380" rx="19" ry="36" fill="none" stroke="${INK}" stroke-width="18"/><ellipse cx="48" cy="380" rx="19" ry="36" fill="none" stroke="${INK}" stroke-width="18"/>`
  const streaks = [150, 330, 560]
    .map((y, i) =>
      passing(
        2300,
        6 + i,
        700 * i,
        `<path d="M0 ${y} h${260 + 60 * i}" stroke="#fff" stroke-width="${7 + (i % 2) * 5}" stroke-linecap="round"/>`,
      ),
    )
    .join('')
  const away = CENTRE + 40 - (since(TAKE_OFF - 1, t) - 1) * RAMP_SPEED
  const ramp =
    Math.abs(away - CENTRE) < 1400
      ? `<path d="M${number(away - 190)} ${ROAD + 8} L${number(away + 60)} ${ROAD - 52} V${ROAD + 8}Z" fill="#ffe600" stroke="${INK}" stroke-width="11" stroke-linejoin="round"/>`
      : ''
  return `<rect width="${WIDTH}" height="${HEIGHT}" fill="#35c8f5"/>
    <circle cx="${CENTRE}" cy="470" r="430" fill="#8fe9ff"/><circle cx="${CENTRE}" cy="470" r="350" fill="#fff6e5"/>
    ${streaks}
    ${hills(3, 2, 745, 130, '#a58bff')}${hills(4, 6, 745, 70, '#6a4fe0')}
    ${passing(2400, 4, 300, lolly)}${passing(4800, 2, 1500, sign)}
    <rect y="738" width="${WIDTH}" height="240" fill="#2a2147"/><rect y="738" width="${WIDTH}" height="14" fill="${INK}"/>
    ${passing(640, 20, 0, `<path d="M0 884 h300 l-26 24 h-300Z" fill="#ffe600"/>`)}
    ${ramp}`
}

function frame(index) {
  const t = (index * FRAME_MS) / 1000
  const him = pudding(t)
  const shadow = 330 - him.jump * 0.7
  return `<svg xmlns="http://www.w3.org/2000/svg" width="${WIDTH}" height="${HEIGHT}">${land(t)}
    <ellipse cx="${CENTRE}" cy="${ROAD + 14}" rx="${number(shadow)}" ry="18" fill="${INK}"/>
    ${vehicle(him)}${cherry(him)}${body(him)}${face(him)}${arms(him)}${snail(t)}</svg>`
}

const chunk = (name, ...parts) => {
  const body = Buffer.concat(parts)
  const head = Buffer.alloc(8)
  head.write(name)
  head.writeUInt32LE(body.length, 4)
  return Buffer.concat([head, body, Buffer.alloc(body.length % 2)])
}
const int24 = (...values) => {
  const bytes = Buffer.alloc(values.length * 3)
  values.forEach((value, i) => {
    bytes.writeUIntLE(value, i * 3, 3)
  })
  return bytes
}

/** Each picture stands alone: a slow machine that leaves some out need not decode them. */
function animation(pictures) {
  const size = int24(WIDTH - 1, HEIGHT - 1)
  const animated = Buffer.from([2, 0, 0, 0])
  const replaces = Buffer.from([2])
  // The chunk with the picture begins after the file's own twelve bytes.
  const frames = pictures.map(picture =>
    chunk('ANMF', int24(0, 0), size, int24(FRAME_MS), replaces, picture.subarray(12)),
  )
  return chunk(
    'RIFF',
    Buffer.from('WEBP'),
    chunk('VP8X', animated, size),
    chunk('ANIM', Buffer.alloc(6)),
    ...frames,
  )
}

const pictures = await Promise.all(
  Array.from({ length: FRAMES }, (_, i) =>
    sharp(Buffer.from(frame(i)))
      .removeAlpha()
      .webp({ quality: 18, effort: 6, preset: 'photo' })
      .toBuffer(),
  ),
)
const file = animation(pictures)
await writeFile(join(import.meta.dirname, '../../renderer/catalog/celebration/footage.webp'), file)
console.log(`${FRAMES} frames, ${Math.round(file.length / 1000)} kB`)
