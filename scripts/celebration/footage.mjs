// Draws the celebration's picture: Mr. Wobbo, a pudding of good manners, takes his tea at 100 km/h.
// node scripts/celebration/footage.mjs
//
// Each frame is drawn as an SVG, and all of them together become one animated WebP, which goes round and round. Lengths are in
// pixels of the picture. A moment "t" is in seconds since the loop has begun.

import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import sharp from 'sharp'

const WIDTH = 1958
const HEIGHT = 976
const FRAMES = 94
const FRAME_MS = 60
/** The loop's length in seconds. */
const LOOP = (FRAMES * FRAME_MS) / 1000

const INK = '#0b0b0f'
const RED = '#ff1f2d'
const CUSTARD = '#ffd83d'

// He jumps over a ramp. The loop begins where he is highest, because a still picture shows its first moment.
const TAKE_OFF = 5.14
const AIRBORNE_SECONDS = 1.02
const LANDING = TAKE_OFF + AIRBORNE_SECONDS - LOOP
/** In pixels a second. */
const RAMP_SPEED = 9600 / LOOP

/** Where he is from left to right; the land passes by. */
const CENTRE = 985
/** Where the road is from top to bottom. */
const ROAD = 812

/** What is left of a value in a circle of this length, also for values below 0: `wrap(-1, 5)` is 4. */
const wrap = (value, length) => ((value % length) + length) % length
/** Seconds since this moment of the loop was there last. */
const since = (moment, t) => wrap(t - moment, LOOP)
/** As the SVG needs it: a tenth of a pixel is fine enough. */
const number = value => value.toFixed(1)
const mix = (a, b, part) => a + (b - a) * part
const smooth = part => part * part * (3 - 2 * part)
/** Goes between -1 and 1. Whole numbers of cycles fit into the loop, so that it has no seam. */
const wave = (t, cycles) => Math.sin(2 * Math.PI * ((cycles * t) / LOOP))

/** A value over time, which eases from one [second, value] to the next, and from the last to the first. */
const track = points => t => {
  const [firstAt, firstValue] = points[0]
  const [lastAt, lastValue] = points.at(-1)
  const allPoints = [[lastAt - LOOP, lastValue], ...points, [firstAt + LOOP, firstValue]]
  const next = allPoints.findIndex(([at]) => at > t)
  const [fromTime, fromValue] = allPoints[next - 1]
  const [toTime, toValue] = allPoints[next]
  return mix(fromValue, toValue, smooth((t - fromTime) / (toTime - fromTime)))
}

/** From 0 to 1, and always the same for the same seed. */
const random = seed => wrap(Math.sin(seed * 127.1 + 11.7) * 43758.5453, 1)

/** How high something is that leaves the ground at the jump, rises to `height`, and is back after so many seconds. */
const thrown = (t, height, seconds) => {
  const part = since(TAKE_OFF, t) / seconds
  return part < 1 ? 4 * height * part * (1 - part) : 0
}

/** Where the snail is from left to right: it looks in, stays for a while, and overtakes. */
const snailX = track([
  [0, -280],
  [2.1, -280],
  [3.0, 1290],
  [4.0, 1440],
  [4.7, 2300],
  [4.71, -280],
])
// How he feels, from 0 to 1. When he is calm, he drinks his tea with his eyes closed.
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

/**
 * Everything about the pudding at one moment: how high he jumps, how much he is pressed flat, how far he leans, and where his
 * lower edge is. `pointAt(u, v)` tells where a point of him is, however he is bent: u goes from -1 to 1 across him, v from 0 to
 * 1 up.
 */
function pudding(t) {
  const jump = thrown(t, 112, AIRBORNE_SECONDS)
  const squash = squashAt(t, jump)
  const lean = leanAt(t, jump)
  const base = ROAD - 88 - jump
  const pointAt = (u, v) => {
    // Narrower towards the top, with round shoulders, and wider when he is pressed flat.
    const shoulder = v > 0.86 ? 1 - 0.2 * ((v - 0.86) / 0.14) ** 2 : 1
    const halfWidth = (250 - 76 * v + 14 * Math.sin(Math.PI * v)) * shoulder * (1 - 0.55 * squash)
    const wobble = 9 * Math.sin(4.6 * v - 2 * Math.PI * ((13 * t) / LOOP)) * v
    const drift = lean * 105 * v ** 1.5 + wobble
    // His top and his bottom are round, too.
    const dome = v > 0.5 ? -20 * (1 - u * u) * ((v - 0.5) * 2) ** 3 : 18 * (1 - u * u) * (1 - 2 * v)
    return [CENTRE + u * halfWidth + drift, base - 405 * v * (1 + squash) + dome]
  }
  return { t, jump, lean, base, pointAt }
}

/** Below 0 he is pressed flat, above it he is stretched. */
function squashAt(t, jump) {
  const sinceLanding = since(LANDING, t)
  const sinceCherry = since(TAKE_OFF + 1.3 - LOOP, t)
  const fromJump = jump > 0 ? 0.1 : -0.36 * Math.exp(-2.3 * sinceLanding) * Math.cos(14 * sinceLanding)
  const fromCherry = 0.07 * Math.exp(-4 * sinceCherry) * Math.cos(17 * sinceCherry)
  return fromJump - fromCherry + 0.02 * wave(t, 13)
}

/** Below 0 he leans back, above it forwards. */
function leanAt(t, jump) {
  const sinceLanding = since(LANDING, t)
  const fromJump = jump > 0 ? -0.1 : 0.75 * Math.exp(-1.7 * sinceLanding) * Math.sin(11 * sinceLanding)
  return 0.16 * wave(t, 9) + fromJump - 0.5 * anger(t)
}

/** Values from the first to the last, evenly apart. */
const steps = (from, to, count) => Array.from({ length: count + 1 }, (_, i) => mix(from, to, i / count))
const outline = points => `M${points.map(([x, y]) => `${number(x)} ${number(y)}`).join('L')}Z`

function body({ pointAt }) {
  /** How far down the caramel runs. */
  const caramelEdge = u => 0.79 - 0.085 * (1 + Math.cos(u * 9.6 + 0.7)) - 0.05 * Math.cos(u * 4)
  const whole = [
    ...steps(0, 1, 24).map(v => pointAt(-1, v)),
    ...steps(-1, 1, 16).map(u => pointAt(u, 1)),
    ...steps(1, 0, 24).map(v => pointAt(1, v)),
    ...steps(1, -1, 16).map(u => pointAt(u, 0)),
  ]
  const shade = [
    ...steps(0, 1, 16).map(v => pointAt(1, v)),
    ...steps(1, 0, 16).map(v => pointAt(0.66 - 0.1 * v, v)),
  ]
  const caramel = [
    ...steps(caramelEdge(-1), 1, 8).map(v => pointAt(-1, v)),
    ...steps(-1, 1, 16).map(u => pointAt(u, 1)),
    ...steps(1, caramelEdge(1), 8).map(v => pointAt(1, v)),
    ...steps(1, -1, 60).map(u => pointAt(u, caramelEdge(u))),
  ]
  const shine = [
    ...steps(-0.7, -0.25, 8).map(u => pointAt(u, 0.94)),
    ...steps(-0.25, -0.7, 8).map(u => pointAt(u, 0.89)),
  ]
  return `<path d="${outline(whole)}" fill="${CUSTARD}"/>
    <path d="${outline(shade)}" fill="#ffb01f"/>
    <path d="${outline(caramel)}" fill="#8f2f12" stroke="${INK}" stroke-width="8" stroke-linejoin="round"/>
    <path d="${outline(shine)}" fill="#ffb98a" stroke="#ffb98a" stroke-width="8" stroke-linejoin="round"/>
    <path d="${outline(whole)}" fill="none" stroke="${INK}" stroke-width="15" stroke-linejoin="round"/>`
}

function face(him) {
  return `${cheek(him, -0.72)}${cheek(him, 0.72)}${eye(him, 'left')}${eye(him, 'right')}
    ${mouth(him)}${moustache(him)}${bowTie(him)}`
}

function cheek({ pointAt }, u) {
  const [x, y] = pointAt(u, 0.38)
  return `<ellipse cx="${number(x)}" cy="${number(y)}" rx="36" ry="23" fill="#ff7d5c"/>`
}

/** How far his head is turned, in degrees. */
const tiltOf = ({ lean }) => lean * 9

/** Where he looks: how far the pupil is from the eye's middle. While the snail can be seen, he follows it. */
function gaze(t) {
  const snail = snailX(t)
  const seesSnail = snail > -200 && snail < 2200 && calm(t) < 0.5
  if (seesSnail) return [Math.max(-1, Math.min(1, (snail - CENTRE) / 320)) * 19, 17]
  return [6, alarm(t) > 0.5 ? 0 : 4]
}

function eye(him, side) {
  const { t, pointAt } = him
  const fright = alarm(t)
  const rage = anger(t)
  const [x, y] = pointAt(side === 'left' ? -0.33 : 0.36, 0.56)
  const [pupilX, pupilY] = gaze(t)

  const browAngle = (side === 'left' ? 1 : -1) * (24 * rage - 14 * fright)
  const brow = `<path d="M-44 ${number(-70 - 30 * fright + 22 * rage)} q44 -22 88 0" transform="rotate(${number(browAngle)} 0 -70)"
      fill="none" stroke="${INK}" stroke-width="17" stroke-linecap="round"/>`
  const closed = `<path d="M-40 4 q40 34 80 0" fill="none" stroke="${INK}" stroke-width="13" stroke-linecap="round"/>`
  const open = `<ellipse rx="${number(47 + 8 * fright)}" ry="${number((55 + 16 * fright) * (1 - 0.28 * rage))}" fill="#fff" stroke="${INK}" stroke-width="10"/>
           <circle cx="${number(pupilX)}" cy="${number(pupilY)}" r="${number(21 - 9 * fright)}" fill="${INK}"/>
           <circle cx="${number(pupilX - 6)}" cy="${number(pupilY - 7)}" r="${number(6 - 3 * fright)}" fill="#fff"/>`
  return `<g transform="translate(${number(x)} ${number(y)}) rotate(${number(tiltOf(him))})">${brow}${calm(t) > 0.5 ? closed : open}</g>`
}

/** How wide his mouth is open, from 0 up. */
const screamAt = t => Math.max(0, alarm(t) - 0.25)

function mouth(him) {
  const { t, pointAt } = him
  const [x, y] = pointAt(0.02, 0.235)
  const scream = screamAt(t)
  const isAngry = anger(t) > 0.5
  const open = `<ellipse cy="8" rx="${number(26 + 34 * scream)}" ry="${number(12 + 52 * scream)}" fill="#5c0b18" stroke="${INK}" stroke-width="10"/>
         <ellipse cy="${number(12 + 34 * scream)}" rx="${number(16 + 18 * scream)}" ry="${number(5 + 16 * scream)}" fill="#ff5b6b"/>`
  const closed = `<path d="M-24 ${isAngry ? 12 : 0} q24 ${isAngry ? -18 : 20} 48 0" fill="none" stroke="${INK}" stroke-width="11" stroke-linecap="round"/>`
  return `<g transform="translate(${number(x)} ${number(y)}) rotate(${number(tiltOf(him))})">${scream > 0.05 ? open : closed}</g>`
}

/** Its ends flap in the wind. */
function moustache(him) {
  const { t, pointAt } = him
  const [x, y] = pointAt(0.02, 0.37)
  const flap = 7 * wave(t, 23)
  return `<g transform="translate(${number(x)} ${number(y - 12 * screamAt(t))}) rotate(${number(tiltOf(him))})">
      <path d="M0 -14 C24 -38 62 -26 84 -4 C100 12 122 6 124 ${number(-18 - flap)} C146 10 122 44 84 38 C48 34 22 26 0 8
        C-22 26 -48 34 -84 38 C-122 44 -146 10 -124 ${number(-18 + flap)} C-122 6 -100 12 -84 -4 C-62 -26 -24 -38 0 -14Z" fill="${INK}"/>
      <path d="M24 -14 q28 -6 46 12" fill="none" stroke="#55556a" stroke-width="6" stroke-linecap="round"/>
    </g>`
}

function bowTie({ pointAt }) {
  const [x, y] = pointAt(0, 0.045)
  return `<g transform="translate(${number(x)} ${number(y)})" fill="${RED}" stroke="${INK}" stroke-width="9" stroke-linejoin="round">
      <path d="M0 0 L-62 -32 L-62 32Z M0 0 L62 -32 L62 32Z"/><circle r="17"/>
    </g>`
}

/** It lies on his head, and leaves it when he jumps. */
function cherry({ t, jump, pointAt }) {
  const [x, y] = pointAt(0, 1)
  const lift = Math.max(0, thrown(t, 205, 1.3) - jump)
  return `<g transform="translate(${number(x + lift * 0.16)} ${number(y - 30 - lift)}) rotate(${number(lift * 0.9)})" stroke="${INK}" stroke-width="10" stroke-linecap="round">
    <path d="M2 -30 C8 -66 28 -80 52 -84" fill="none"/>
    <circle r="41" fill="${RED}"/><path d="M-20 -10 q4 -14 18 -16" stroke="#fff" fill="none" stroke-width="9"/></g>`
}

/** He holds his cup with one hand. In the air, both go up. */
function arms({ t, jump, pointAt }) {
  const raised = Math.min(1, jump / 60)
  const sip = calm(t)
  const [cupShoulderX, cupShoulderY] = pointAt(0.95, 0.36)
  const [freeShoulderX, freeShoulderY] = pointAt(-0.95, 0.36)
  const cupHandX = mix(mix(cupShoulderX + 122, cupShoulderX + 62, sip), cupShoulderX + 140, raised)
  const cupHandY =
    mix(mix(cupShoulderY - 22, cupShoulderY - 64, sip), cupShoulderY - 120, raised) + 5 * wave(t, 11)
  const freeHandX = mix(freeShoulderX - 74, freeShoulderX - 150, raised)
  const freeHandY = mix(freeShoulderY + 62, freeShoulderY - 130, raised) + 14 * raised * wave(t, 17)

  /** From a shoulder over the elbow to a hand. */
  const arm = (x, y, bendX, bendY, toX, toY) =>
    `<path d="M${number(x)} ${number(y)} Q${number(bendX)} ${number(bendY)} ${number(toX)} ${number(toY)}" fill="none" stroke="${INK}" stroke-width="18" stroke-linecap="round"/>`
  const glove = (x, y) =>
    `<circle cx="${number(x)}" cy="${number(y)}" r="29" fill="#fff" stroke="${INK}" stroke-width="10"/>`
  const freeElbowY = mix(freeShoulderY + 6, freeShoulderY - 10, raised)
  const finger = `M${number(cupHandX - 16)} ${number(cupHandY - 22)} l-16 -30`

  return `${arm(freeShoulderX, freeShoulderY, freeShoulderX - 96, freeElbowY, freeHandX, freeHandY)}${glove(freeHandX, freeHandY)}
    ${arm(cupShoulderX, cupShoulderY, cupShoulderX + 78, cupShoulderY + 58, cupHandX, cupHandY)}
    <g transform="translate(${number(cupHandX + 12)} ${number(cupHandY - 6)})">${cup(t, jump)}</g>
    ${glove(cupHandX, cupHandY)}
    <path d="${finger}" stroke="${INK}" stroke-width="24" stroke-linecap="round"/>
    <path d="${finger}" stroke="#fff" stroke-width="8" stroke-linecap="round"/>`
}

/** The tea leaves it when he jumps, and comes back without a drop being lost. */
function cup(t, jump) {
  const teaLift = Math.max(0, thrown(t, 210, 1.22) - jump)
  const isTeaInCup = teaLift < 8
  const steam = [24, 54]
    .map(
      x =>
        `<path d="M${x} -66 q-16 -18 0 -34 t0 -34" fill="none" stroke="#fff" stroke-width="9" stroke-linecap="round"/>`,
    )
    .join('')
  const flyingTea = `<path d="M0 -52 C34 -14 44 4 30 28 C14 48 -22 46 -34 22 C-40 2 -22 -20 0 -52Z M52 -30 a13 13 0 1 0 1 0Z M-50 -58 a10 10 0 1 0 1 0Z" fill="#c65a1e" stroke="${INK}" stroke-width="9"/>`
  return `${isTeaInCup ? steam : ''}
      <g transform="translate(40 ${number(-62 - teaLift)})">${isTeaInCup ? '' : flyingTea}</g>
      <path d="M84 -38 q44 -2 34 28 q-12 26 -46 18" fill="none" stroke="${INK}" stroke-width="13"/>
      <path d="M-14 -54 H94 Q94 22 40 24 Q-14 22 -14 -54Z" fill="#fff" stroke="${INK}" stroke-width="10" stroke-linejoin="round"/>
      <path d="M-8 -26 H88" stroke="${RED}" stroke-width="12"/>`
}

/** A plate on a skateboard, driven by a shaken bottle of lemonade. */
function vehicle({ t, jump, base }) {
  const angle = jump > 0 ? -5 : 0
  const wheel = x =>
    `<g transform="translate(${x} 58) rotate(${number((t / LOOP) * 360 * 31)})" stroke="${INK}" stroke-width="10">
      <circle r="33" fill="#00e5ff"/><path d="M0 -14 V14 M-14 0 H14" stroke-width="8"/></g>`

  // The angrier he is, the harder he shakes the bottle.
  const power = 1 + 0.9 * anger(t)
  const foam = Array.from({ length: 13 }, (_, i) => {
    /** From 0, where a bubble leaves the bottle, to 1, where it is gone. */
    const age = wrap((t / LOOP) * 9 + random(i), 1)
    const x = -440 - age * 470 * power
    const y = -58 + (random(i + 40) - 0.5) * 190 * age * power - 26 * age
    const growth = 20 + 62 * Math.sin(Math.PI * Math.min(1, age * 0.9 + 0.1))
    const radius = growth * (0.6 + 0.5 * random(i + 80)) * Math.sqrt(power)
    return `<circle cx="${number(x)}" cy="${number(y)}" r="${number(radius)}"/>`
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

/** It overtakes him. Nothing is drawn while it is out of the picture. */
function snail(t) {
  const x = snailX(t)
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

/**
 * Draws something again and again, `distance` apart, and has it pass by from right to left. In one loop it moves by `passes`
 * distances: a whole number, so that the loop has no seam. What is far away moves more slowly.
 */
function passing(t, { distance, passes, offset }, drawing) {
  const shift = wrap((t / LOOP) * passes, 1) * distance
  const visible = []
  for (let x = offset - shift - distance; x < WIDTH + 300; x += distance) {
    if (x > -300) visible.push(x)
  }
  return visible.map(x => `<g transform="translate(${number(x)} 0)">${drawing}</g>`).join('')
}

function hills(t, { count, passes, height, colour }) {
  const length = WIDTH / count
  const shift = wrap((t / LOOP) * passes, 1) * length
  const path = Array.from({ length: count + 1 }, (_, i) => {
    const x = number(i * length - shift)
    return `M${x} 745 q${number(length / 2)} ${-2 * height} ${number(length)} 0Z`
  }).join('')
  return `<path d="${path}" fill="${colour}"/>`
}

const LOLLIPOP = `<path d="M0 440 V742" stroke="#fff" stroke-width="20"/><circle cy="420" r="92" fill="#ff2bd6"/>
    <path d="M0 420 m-52 0 a52 52 0 0 1 104 0 a34 34 0 0 1 -68 0 a16 16 0 0 1 32 0" fill="none" stroke="#fff" stroke-width="17"/>`

/** 100 km/h at most. */
const SPEED_LIMIT = `<path d="M0 430 V742" stroke="${INK}" stroke-width="20"/><circle cy="380" r="112" fill="#fff" stroke="${RED}" stroke-width="30"/>
    <path d="M-62 336 V424 M-74 350 L-62 336" stroke="${INK}" stroke-width="20" fill="none"/>
    <ellipse cx="-16" cy="380" rx="19" ry="36" fill="none" stroke="${INK}" stroke-width="18"/><ellipse cx="48" cy="380" rx="19" ry="36" fill="none" stroke="${INK}" stroke-width="18"/>`

const ROAD_MARK = `<path d="M0 884 h300 l-26 24 h-300Z" fill="#ffe600"/>`

/** White lines in the sky, which show how fast he is. */
function streaks(t) {
  return [150, 330, 560]
    .map((y, i) => {
      const line = `<path d="M0 ${y} h${260 + 60 * i}" stroke="#fff" stroke-width="${7 + (i % 2) * 5}" stroke-linecap="round"/>`
      return passing(t, { distance: 2300, passes: 6 + i, offset: 700 * i }, line)
    })
    .join('')
}

/** It is under him as he takes off. */
function ramp(t) {
  const x = CENTRE + 40 - (since(TAKE_OFF - 1, t) - 1) * RAMP_SPEED
  if (Math.abs(x - CENTRE) >= 1400) return ''
  return `<path d="M${number(x - 190)} ${ROAD + 8} L${number(x + 60)} ${ROAD - 52} V${ROAD + 8}Z" fill="#ffe600" stroke="${INK}" stroke-width="11" stroke-linejoin="round"/>`
}

function land(t) {
  return `<rect width="${WIDTH}" height="${HEIGHT}" fill="#35c8f5"/>
    <circle cx="${CENTRE}" cy="470" r="430" fill="#8fe9ff"/><circle cx="${CENTRE}" cy="470" r="350" fill="#fff6e5"/>
    ${streaks(t)}
    ${hills(t, { count: 3, passes: 2, height: 130, colour: '#a58bff' })}
    ${hills(t, { count: 4, passes: 6, height: 70, colour: '#6a4fe0' })}
    ${passing(t, { distance: 2400, passes: 4, offset: 300 }, LOLLIPOP)}
    ${passing(t, { distance: 4800, passes: 2, offset: 1500 }, SPEED_LIMIT)}
    <rect y="738" width="${WIDTH}" height="240" fill="#2a2147"/><rect y="738" width="${WIDTH}" height="14" fill="${INK}"/>
    ${passing(t, { distance: 640, passes: 20, offset: 0 }, ROAD_MARK)}
    ${ramp(t)}`
}

function frame(index) {
  const t = (index * FRAME_MS) / 1000
  const him = pudding(t)
  const shadow = 330 - him.jump * 0.7
  return `<svg xmlns="http://www.w3.org/2000/svg" width="${WIDTH}" height="${HEIGHT}">${land(t)}
    <ellipse cx="${CENTRE}" cy="${ROAD + 14}" rx="${number(shadow)}" ry="18" fill="${INK}"/>
    ${vehicle(him)}${cherry(him)}${body(him)}${face(him)}${arms(him)}${snail(t)}</svg>`
}

/** A part of a WebP file: a name of four letters, the length, and the contents, filled up to an even length. */
const chunk = (name, ...parts) => {
  const contents = Buffer.concat(parts)
  const head = Buffer.alloc(8)
  head.write(name)
  head.writeUInt32LE(contents.length, 4)
  return Buffer.concat([head, contents, Buffer.alloc(contents.length % 2)])
}

/** Numbers of three bytes each, as WebP has them. */
const int24 = (...values) => {
  const bytes = Buffer.alloc(values.length * 3)
  values.forEach((value, i) => {
    bytes.writeUIntLE(value, i * 3, 3)
  })
  return bytes
}

/**
 * Puts single WebP files together into an animated one. Each picture stands alone: a slow machine that leaves some out need not
 * decode them.
 */
function animation(pictures) {
  const size = int24(WIDTH - 1, HEIGHT - 1)
  // These flags say that the file is animated, and that each picture takes the place of the one before.
  const animated = Buffer.from([2, 0, 0, 0])
  const replaces = Buffer.from([2])
  // The chunk with the picture begins after the twelve bytes with which each file does.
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
