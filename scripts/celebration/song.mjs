// Writes the celebration's song and makes an MP3 of it with `lame`: a march for tuba, brass and a choir that knows one
// word. Its bars fall on the scenes' cuts.
// node scripts/celebration/song.mjs

import { spawnSync } from 'node:child_process'
import { join } from 'node:path'

const RATE = 44100
const SECONDS = 29.3
const sound = new Float32Array(Math.ceil(RATE * SECONDS))

const TABLE = 4096
const sine = Float32Array.from({ length: TABLE }, (_, i) => Math.sin((2 * Math.PI * i) / TABLE))
const sin = cycles => sine[((cycles - Math.floor(cycles)) * TABLE) | 0]

let seed = 20
const noise = () => {
  seed = (seed * 1664525 + 1013904223) >>> 0
  return seed / 2 ** 31 - 1
}

const SEMITONES = { C: 0, D: 2, E: 4, F: 5, G: 7, A: 9, B: 11 }
const pitch = name => {
  const [, letter, sharp, octave] = /^([A-G])(#?)(\d)$/.exec(name)
  return 440 * 2 ** ((SEMITONES[letter] + (sharp ? 1 : 0) - 9) / 12 + Number(octave) - 4)
}

/** Adds `sample(seconds since the start, part of the length)` to the song. */
function add(start, length, gain, sample) {
  const first = Math.round(start * RATE)
  const count = Math.round(length * RATE)
  for (let i = 0; i < count && first + i < sound.length; i++) {
    const t = i / RATE
    const edges = Math.min(1, t / 0.003, (length - t) / 0.012)
    sound[first + i] += gain * edges * sample(t, i / count)
  }
}

/** Overtones, each with its own strength, as high as can be heard. */
const tone = (strengths, frequency) => {
  const heard = strengths.filter((_, i) => frequency * (i + 1) < 9000)
  return phase => heard.reduce((sum, strength, i) => sum + strength * sin(phase * (i + 1)), 0)
}
const BRASS = [1, 0.8, 0.7, 0.5, 0.36, 0.25, 0.16, 0.1, 0.07, 0.04]
const REED = [1, 0, 0.5, 0.1, 0.3, 0, 0.16, 0, 0.08]

function brass(start, length, frequency, gain = 0.16) {
  const sounds = tone(BRASS, frequency)
  const dark = tone([1, 0.3], frequency)
  let phase = 0
  add(start, length, gain, t => {
    // It slides into the note, and wobbles once it is there.
    const bend = 1 - 0.05 * Math.exp(-t * 45) + 0.012 * Math.min(1, t * 4) * sin(t * 6.2)
    phase += (frequency * bend) / RATE
    const bright = Math.min(1, t / 0.03) * (0.45 + 0.55 * Math.exp(-t * 5))
    return (bright * sounds(phase) + (1 - bright) * dark(phase)) * (0.6 + 0.4 * Math.exp(-t * 7)) * 0.5
  })
}

function tuba(start, length, frequency, gain = 0.42) {
  const sounds = tone([1, 0.55, 0.3, 0.14, 0.06], frequency)
  let phase = 0
  add(start, length, gain, t => {
    phase += (frequency * (1 + 0.25 * Math.exp(-t * 60))) / RATE
    return sounds(phase) * Math.exp(-t * 5) * 0.75
  })
}

const chop = (start, frequencies, gain = 0.075, length = 0.13) => {
  for (const frequency of frequencies) {
    const sounds = tone(REED, frequency)
    add(start, length, gain, t => sounds(t * frequency) * Math.exp(-t * 14))
  }
}

const VOWELS = { u: [310, 640, 2300], o: [480, 820, 2450], a: [760, 1250, 2600] }

/** Sings from one vowel to the next; three people who don't quite agree. */
function sing(start, length, frequency, [from, to], gain = 0.14, fall = 0) {
  for (const [detune, late] of [
    [1, 0],
    [1.008, 0.012],
    [0.5, 0.004],
  ]) {
    const base = frequency * detune
    const count = Math.min(40, Math.floor(4200 / base))
    const strengths = new Float32Array(count)
    let phase = 0
    let step = 0
    add(start + late, length, gain, (t, part) => {
      if (step++ % 128 === 0) {
        const way = Math.min(1, t / 0.11)
        for (let k = 0; k < count; k++) {
          let strength = 0
          VOWELS[from].forEach((formant, i) => {
            const centre = formant + (VOWELS[to][i] - formant) * way
            const width = [70, 90, 160][i]
            strength += [1, 0.6, 0.16][i] / (1 + ((base * (k + 1) - centre) / width) ** 2)
          })
          strengths[k] = strength / Math.sqrt(k + 1)
        }
      }
      phase += (base * (1 + 0.012 * Math.min(1, t * 3) * sin(t * 5.6) - fall * part * part)) / RATE
      let value = 0
      for (let k = 0; k < count; k++) value += strengths[k] * sin(phase * (k + 1))
      return value * Math.min(1, t / 0.025) * Math.min(1, (1 - part) * 5)
    })
  }
}
const wobbo = (start, frequency, long = 0.5, gain = 0.17) => {
  sing(start, 0.17, frequency, ['u', 'o'], gain)
  sing(start + 0.2, long, frequency * 1.335, ['u', 'o'], gain, long > 0.6 ? 0.1 : 0)
}

const kick = (at, gain = 0.75) => {
  let phase = 0
  add(at, 0.22, gain, t => {
    phase += (46 + 130 * Math.exp(-t * 34)) / RATE
    return sin(phase) * Math.exp(-t * 13)
  })
}
/** What is left of a noise when its slow parts are taken out. */
const hiss = () => {
  let before = 0
  return () => {
    const now = noise()
    const value = now - before
    before = now
    return value * 0.6
  }
}
const snare = (at, gain = 0.3) => {
  const high = hiss()
  add(at, 0.17, gain, t => high() * Math.exp(-t * 20) + 0.5 * sin(t * 196) * Math.exp(-t * 28))
}
const hat = (at, gain = 0.07) => {
  const high = hiss()
  add(at, 0.05, gain, t => high() * Math.exp(-t * 75))
}
const crash = (at, gain = 0.26) => {
  const high = hiss()
  add(at, 1.5, gain, t => high() * Math.exp(-t * 3.4))
}
const whoosh = (at, length, gain = 0.3) => {
  let low = 0
  add(at, length, gain, (_, part) => {
    low += (noise() - low) * (0.03 + 0.4 * part * part)
    return low * Math.sin(Math.PI * part ** 1.6)
  })
}
const boing = (at, frequency = 210, gain = 0.26) => {
  let phase = 0
  add(at, 0.75, gain, t => {
    phase += (frequency * (1 + 0.42 * Math.exp(-t * 3.5) * sin(t * 13))) / RATE
    return (sin(phase) + 0.3 * sin(phase * 2)) * Math.exp(-t * 4.5)
  })
}
const teacup = at => {
  add(at, 0.9, 0.12, t => (sin(t * 2637) + 0.5 * sin(t * 5920) * Math.exp(-t * 9)) * Math.exp(-t * 5))
}
/** A thing lands on the screen. */
const slam = (at, gain = 1) => {
  kick(at, 0.85 * gain)
  snare(at, 0.34 * gain)
  crash(at, 0.24 * gain)
}

const CHORDS = {
  C: ['C2', 'G2', 'E4', 'G4', 'C5'],
  F: ['F2', 'C2', 'F4', 'A4', 'C5'],
  G: ['G2', 'D2', 'D4', 'G4', 'B4'],
  Am: ['A2', 'E2', 'E4', 'A4', 'C5'],
  Dm: ['D2', 'A2', 'F4', 'A4', 'D5'],
  E: ['E2', 'B2', 'E4', 'G#4', 'B4'],
}

/** Notes as "C5:1 -:0.5", each with its beats. */
function melody(start, beat, text, up, play) {
  let at = start
  for (const note of text.trim().split(/\s+/)) {
    const [name, beats] = note.split(':')
    if (name !== '-') play(at, Number(beats) * beat * 0.92, pitch(name) * 2 ** (up / 12))
    at += Number(beats) * beat
  }
}

/** Oom-pah: one chord a beat or "=" to stay on the last one. */
function march(start, beat, chords, up = 0) {
  let chord = 'C'
  let oom = 0
  chords.split(' ').forEach((name, i) => {
    if (name !== '=') {
      chord = name
      oom = 0
    }
    const at = start + i * beat
    const [low, fifth, ...high] = CHORDS[chord].map(note => pitch(note) * 2 ** (up / 12))
    tuba(at, beat * 0.8, oom++ % 2 ? fifth : low)
    chop(at + beat / 2, high)
    if (i % 2) snare(at, 0.24)
    else kick(at)
    hat(at)
    hat(at + beat / 2, 0.11)
  })
}

const FRAME = 1 / 30
const BEAT = 0.4
const THEME =
  'C5:0.5 C5:0.5 G4:1 E5:0.5 E5:0.5 C5:1  F5:0.5 E5:0.5 D5:0.5 C5:0.5 D5:1 G4:1  C5:0.5 C5:0.5 G4:1 E5:0.5 G5:0.5 A5:1'

// A line of light, a caption being typed, a breath.
whoosh(4 * FRAME, 0.36)
for (let i = 0; i < 11; i++) hat((8 + i * 1.7) * FRAME, 0.13 + 0.05 * (i % 2))
whoosh(15 * FRAME, 0.26, 0.22)
whoosh(0.75, 0.5, 0.5)

// His name.
const title = 1.2 + 5 * FRAME
slam(title)
for (const note of ['C3', 'G3', 'C4', 'E4', 'G4']) brass(title, 0.55, pitch(note), 0.13)
wobbo(title, pitch('G4'), 0.42)
const stamp = 1.2 + 26 * FRAME
slam(stamp, 0.8)
for (const note of ['F3', 'C4', 'F4', 'A4', 'C5']) brass(stamp, 0.7, pitch(note), 0.13)
boing(stamp + 0.1, 180, 0.2)
for (let i = 0; i < 12; i++) snare(2.8 + i * 0.1, 0.08 + i * 0.017)
melody(2.8, BEAT, 'G4:0.5 A4:0.5 B4:0.5 C5:0.5 D5:0.5 B4:0.5', 0, (at, length, frequency) =>
  brass(at, length, frequency, 0.15),
)

// He is on his way.
crash(4)
march(4, BEAT, 'C = = = F = G = C = F = G =')
melody(4, BEAT, `${THEME} G5:0.5 F5:0.5 D5:0.5 B4:0.5`, 0, (at, length, frequency) =>
  brass(at, length, frequency, 0.24),
)
wobbo(4 + 2 * BEAT, pitch('G4'), 0.34, 0.1)
wobbo(4 + 10 * BEAT, pitch('C4'), 0.34, 0.1)

// The project's name.
const impact = 10.4
slam(impact, 1.1)
march(impact, BEAT, 'C = F = C = G E')
melody(
  impact,
  BEAT,
  'C5:1.5 E5:0.5 A5:1.5 F5:0.5 G5:1 E5:0.5 C5:0.5 D5:0.5 B4:0.5 E5:0.5 G#5:0.5',
  0,
  (at, length, frequency) => {
    brass(at, length, frequency, 0.2)
    brass(at, length, frequency / 2, 0.13)
  },
)
slam(impact + 48 * FRAME, 0.7)

// Somebody is faster.
crash(13.6)
march(13.6, BEAT, 'Am = = = Dm = E = Am = Dm = E =')
melody(
  13.6,
  BEAT,
  'A4:0.5 A4:0.5 E4:1 C5:0.5 C5:0.5 A4:1  D5:0.5 C5:0.5 B4:0.5 A4:0.5 B4:1 E4:1  A4:0.5 A4:0.5 E4:1 C5:0.5 E5:0.5 F5:1  E5:0.5 D5:0.5 B4:0.5 G#4:0.5',
  0,
  (at, length, frequency) => {
    brass(at, length, frequency, 0.2)
    chop(at, [frequency * 2], 0.12, 0.2)
  },
)
wobbo(13.6 + 2 * BEAT, pitch('E4'), 0.34, 0.11)
wobbo(13.6 + 10 * BEAT, pitch('A3'), 0.34, 0.11)

// Three, two, one.
for (const [i, note] of ['G3', 'A3', 'B3'].entries()) {
  const at = 20 + i + 4 * FRAME
  slam(at)
  for (const part of [1, 1.5, 2]) brass(at, 0.5, pitch(note) * part, 0.15)
  sing(at, 0.34, pitch(note) * 2, ['o', 'a'], 0.12)
  for (let k = 0; k < 4 + 4 * i; k++) snare(at + 0.4 + (k * 0.5) / (4 + 4 * i), 0.06 + 0.03 * i)
}
whoosh(22.2, 0.85, 0.4)

// Faster still, and a tone higher.
const LAST = 0.375
crash(23)
march(23, LAST, 'C = = = F = G = C = F G', 2)
melody(23, LAST, THEME, 2, (at, length, frequency) => {
  brass(at, length, frequency, 0.21)
  brass(at, length, frequency * 0.75, 0.1)
})
slam(23 + 58 * FRAME, 0.7)
wobbo(23 + 2 * LAST, pitch('A4'), 0.3, 0.1)

// The end, with not a drop spilled.
const end = 27.5 + 4 * FRAME
slam(end, 1.2)
for (const note of ['D2', 'D3', 'A3', 'D4', 'F#4', 'A4', 'D5']) brass(end, 0.9, pitch(note), 0.14)
wobbo(end, pitch('A4'), 0.65, 0.2)
boing(end + 0.45, 240, 0.3)
teacup(end + 0.95)

/** The record sticks: a moment is played again and again, ever coarser. */
function stick(at, from, length, times) {
  const source = sound.slice(Math.round(from * RATE), Math.round((from + length) * RATE))
  const first = Math.round(at * RATE)
  for (let n = 0; n < times; n++) {
    const coarse = 1 + 5 * n
    for (let i = 0; i < source.length; i++) {
      const edges = Math.min(1, i / 60, (source.length - i) / 60)
      sound[first + n * source.length + i] = source[i - (i % coarse)] * edges * 0.85
    }
  }
}
stick(9.6, 9.2, 0.1, 8)
stick(19.2, 18.8, 0.08, 10)
sing(9.62, 0.72, pitch('A4'), ['o', 'a'], 0.16, 0.45)

// A small room around it, then all as loud as it may be.
for (const [seconds, gain] of [
  [0.031, 0.16],
  [0.047, 0.13],
  [0.071, 0.1],
]) {
  const delay = Math.round(seconds * RATE)
  for (let i = delay; i < sound.length; i++) sound[i] += sound[i - delay] * gain
}
const samples = Int16Array.from(sound, value => Math.tanh(value * 1.1) * 29000)

const file = join(import.meta.dirname, '../../renderer/catalog/celebration/song.mp3')
const made = spawnSync(
  'lame',
  ['--silent', '-r', '-s', '44.1', '--bitwidth', '16', '-m', 'm', '-b', '64', '-q', '0', '-', file],
  { input: Buffer.from(samples.buffer) },
)
if (made.error || made.status) throw made.error ?? new Error(String(made.stderr))

const loudness = Array.from({ length: Math.floor(SECONDS) }, (_, second) => {
  const part = samples.subarray(second * RATE, (second + 1) * RATE)
  return Math.round(
    20 * Math.log10(Math.sqrt(part.reduce((sum, value) => sum + value * value, 0) / part.length) / 32768),
  )
})
console.log('dB, second by second:', loudness.join(' '))
