// Writes the celebration's song and makes an MP3 of it with `lame`: a march for tuba, brass and a choir that knows one
// word. Its bars fall on the scenes' cuts, which are in renderer/catalog/celebration/timeline.ts.
// node scripts/celebration/song.mjs
//
// All times are in seconds, all frequencies in hertz. A gain of 1 is as loud as a sample can be.

import { spawnSync } from 'node:child_process'
import { join } from 'node:path'

/** Samples a second. */
const RATE = 44100
const SECONDS = 29.3
/** The whole song as samples, to which every instrument adds its own. */
const sound = new Float32Array(Math.ceil(RATE * SECONDS))

/** One whole wave, worked out beforehand: the song needs many millions of sines. */
const SINE_STEPS = 4096
const sineTable = Float32Array.from({ length: SINE_STEPS }, (_, i) =>
  Math.sin((2 * Math.PI * i) / SINE_STEPS),
)
/** The sine after so many whole waves: `sin(0.25)` is 1. */
const sin = waves => sineTable[((waves - Math.floor(waves)) * SINE_STEPS) | 0]

let noiseState = 20
/** A number from -1 to 1. They come in the same order each time, so that the song is always the same. */
const noise = () => {
  noiseState = (noiseState * 1664525 + 1013904223) >>> 0
  return noiseState / 2 ** 31 - 1
}

const SEMITONES = { C: 0, D: 2, E: 4, F: 5, G: 7, A: 9, B: 11 }
/** The frequency of a note such as "F#4". */
const pitch = name => {
  const [, letter, sharp, octave] = /^([A-G])(#?)(\d)$/.exec(name)
  return 440 * 2 ** ((SEMITONES[letter] + (sharp ? 1 : 0) - 9) / 12 + Number(octave) - 4)
}

/**
 * Adds a sound to the song. `sampleAt(t, part)` gives its samples: `t` are the seconds since its start, `part` goes from 0 to
 * 1 over its length.
 */
function add(start, length, gain, sampleAt) {
  const first = Math.round(start * RATE)
  const count = Math.round(length * RATE)
  for (let i = 0; i < count && first + i < sound.length; i++) {
    const t = i / RATE
    // Without soft edges, a sound clicks as it begins and ends.
    const edges = Math.min(1, t / 0.003, (length - t) / 0.012)
    sound[first + i] += gain * edges * sampleAt(t, i / count)
  }
}

/**
 * A note with its overtones, as a function of how many waves have passed. `strengths` begins with the note itself.
 * Overtones that are too high for the song's samples are left out.
 */
const toneOf = (strengths, frequency) => {
  const audible = strengths.filter((_, i) => frequency * (i + 1) < 9000)
  return phase => audible.reduce((sum, strength, i) => sum + strength * sin(phase * (i + 1)), 0)
}
const BRASS = [1, 0.8, 0.7, 0.5, 0.36, 0.25, 0.16, 0.1, 0.07, 0.04]
const REED = [1, 0, 0.5, 0.1, 0.3, 0, 0.16, 0, 0.08]

function brass(start, length, frequency, gain = 0.16) {
  const brightTone = toneOf(BRASS, frequency)
  const darkTone = toneOf([1, 0.3], frequency)
  let phase = 0
  add(start, length, gain, t => {
    // It slides into the note, and wobbles once it is there.
    const bend = 1 - 0.05 * Math.exp(-t * 45) + 0.012 * Math.min(1, t * 4) * sin(t * 6.2)
    phase += (frequency * bend) / RATE
    const bright = Math.min(1, t / 0.03) * (0.45 + 0.55 * Math.exp(-t * 5))
    return (
      (bright * brightTone(phase) + (1 - bright) * darkTone(phase)) * (0.6 + 0.4 * Math.exp(-t * 7)) * 0.5
    )
  })
}

function tuba(start, length, frequency, gain = 0.42) {
  const tone = toneOf([1, 0.55, 0.3, 0.14, 0.06], frequency)
  let phase = 0
  add(start, length, gain, t => {
    phase += (frequency * (1 + 0.25 * Math.exp(-t * 60))) / RATE
    return tone(phase) * Math.exp(-t * 5) * 0.75
  })
}

/** A short chord on reeds, as an accordion plays it between the beats. */
const chop = (start, frequencies, gain = 0.075, length = 0.13) => {
  for (const frequency of frequencies) {
    const tone = toneOf(REED, frequency)
    add(start, length, gain, t => tone(t * frequency) * Math.exp(-t * 14))
  }
}

/** The mouth makes the overtones near these three frequencies louder, and so one hears which vowel it is. */
const VOWELS = { u: [310, 640, 2300], o: [480, 820, 2450], a: [760, 1250, 2600] }
const FORMANT_WIDTHS = [70, 90, 160]
const FORMANT_GAINS = [1, 0.6, 0.16]

/** How loud an overtone is while the mouth goes from one vowel to the next. `way` is 0 at the first, and 1 at the second. */
function strengthInVowel(frequency, from, to, way) {
  let strength = 0
  VOWELS[from].forEach((formant, i) => {
    const centre = formant + (VOWELS[to][i] - formant) * way
    strength += FORMANT_GAINS[i] / (1 + ((frequency - centre) / FORMANT_WIDTHS[i]) ** 2)
  })
  return strength
}

/** Three people who don't quite agree on the note, nor on when it begins. */
const SINGERS = [
  { detune: 1, late: 0 },
  { detune: 1.008, late: 0.012 },
  { detune: 0.5, late: 0.004 },
]

/** Sings from one vowel to the next. `fall` is the part of its frequency that the note has lost at the end. */
function sing(start, length, frequency, [from, to], gain = 0.14, fall = 0) {
  for (const { detune, late } of SINGERS) {
    const base = frequency * detune
    const count = Math.min(40, Math.floor(4200 / base))
    const strengths = new Float32Array(count)
    let phase = 0
    let sampleCount = 0
    add(start + late, length, gain, (t, part) => {
      // The mouth moves slowly: it is enough to look at it once in a while.
      if (sampleCount++ % 128 === 0) {
        const way = Math.min(1, t / 0.11)
        for (let k = 0; k < count; k++) {
          strengths[k] = strengthInVowel(base * (k + 1), from, to, way) / Math.sqrt(k + 1)
        }
      }
      phase += (base * (1 + 0.012 * Math.min(1, t * 3) * sin(t * 5.6) - fall * part * part)) / RATE
      let value = 0
      for (let k = 0; k < count; k++) value += strengths[k] * sin(phase * (k + 1))
      return value * Math.min(1, t / 0.025) * Math.min(1, (1 - part) * 5)
    })
  }
}

/** The choir's one word. The second syllable is higher, and lasts for `secondLength`; a long one falls at its end. */
const singWobbo = (start, frequency, secondLength = 0.5, gain = 0.17) => {
  sing(start, 0.17, frequency, ['u', 'o'], gain)
  sing(start + 0.2, secondLength, frequency * 1.335, ['u', 'o'], gain, secondLength > 0.6 ? 0.1 : 0)
}

const kick = (at, gain = 0.75) => {
  let phase = 0
  add(at, 0.22, gain, t => {
    phase += (46 + 130 * Math.exp(-t * 34)) / RATE
    return sin(phase) * Math.exp(-t * 13)
  })
}

/** A noise without its low parts, sample by sample. */
const createHiss = () => {
  let previous = 0
  return () => {
    const current = noise()
    const difference = current - previous
    previous = current
    return difference * 0.6
  }
}

const snare = (at, gain = 0.3) => {
  const hiss = createHiss()
  add(at, 0.17, gain, t => hiss() * Math.exp(-t * 20) + 0.5 * sin(t * 196) * Math.exp(-t * 28))
}

const hat = (at, gain = 0.07) => {
  const hiss = createHiss()
  add(at, 0.05, gain, t => hiss() * Math.exp(-t * 75))
}

const crash = (at, gain = 0.26) => {
  const hiss = createHiss()
  add(at, 1.5, gain, t => hiss() * Math.exp(-t * 3.4))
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

/** Something lands on the screen. */
const slam = (at, gain = 1) => {
  kick(at, 0.85 * gain)
  snare(at, 0.34 * gain)
  crash(at, 0.24 * gain)
}

/** Each begins with the two notes between which the tuba goes to and fro. */
const CHORDS = {
  C: ['C2', 'G2', 'E4', 'G4', 'C5'],
  F: ['F2', 'C2', 'F4', 'A4', 'C5'],
  G: ['G2', 'D2', 'D4', 'G4', 'B4'],
  Am: ['A2', 'E2', 'E4', 'A4', 'C5'],
  Dm: ['D2', 'A2', 'F4', 'A4', 'D5'],
  E: ['E2', 'B2', 'E4', 'G#4', 'B4'],
}

/** Two semitones are a whole tone. */
const raised = (frequency, semitones) => frequency * 2 ** (semitones / 12)

/**
 * Has `play(at, length, frequency)` play each note. `notes` are as "C5:1 G4:0.5", each with its number of beats. `beat` is the
 * length of one.
 */
function playMelody({ start, beat, notes, semitonesUp = 0 }, play) {
  let at = start
  for (const note of notes.trim().split(/\s+/)) {
    const [name, beats] = note.split(':')
    // A little shorter than its beats, so that the notes don't run into each other.
    play(at, Number(beats) * beat * 0.92, raised(pitch(name), semitonesUp))
    at += Number(beats) * beat
  }
}

/** Oom-pah, with the drums. `chords` has one for each beat, or "=" to stay on the last one: "C = = = F = G =". */
function playMarch({ start, beat, chords, semitonesUp = 0 }) {
  let chord = 'C'
  let beatsOnChord = 0
  chords.split(' ').forEach((name, i) => {
    if (name !== '=') {
      chord = name
      beatsOnChord = 0
    }
    const at = start + i * beat
    const [low, fifth, ...high] = CHORDS[chord].map(note => raised(pitch(note), semitonesUp))
    tuba(at, beat * 0.8, beatsOnChord % 2 ? fifth : low)
    chop(at + beat / 2, high)
    if (i % 2) snare(at, 0.24)
    else kick(at)
    hat(at)
    hat(at + beat / 2, 0.11)
    beatsOnChord++
  })
}

/** The length of one picture, by which the scenes count. */
const FRAME = 1 / 30
const BEAT = 0.4
const THEME =
  'C5:0.5 C5:0.5 G4:1 E5:0.5 E5:0.5 C5:1  F5:0.5 E5:0.5 D5:0.5 C5:0.5 D5:1 G4:1  C5:0.5 C5:0.5 G4:1 E5:0.5 G5:0.5 A5:1'

/** A line of light, a caption being typed, a breath. */
function playColdOpen() {
  whoosh(4 * FRAME, 0.36)
  for (let i = 0; i < 11; i++) hat((8 + i * 1.7) * FRAME, 0.13 + 0.05 * (i % 2))
  whoosh(15 * FRAME, 0.26, 0.22)
  whoosh(0.75, 0.5, 0.5)
}

/** His name lands, then once more as a stamp. */
function playTitleSlam() {
  const title = 1.2 + 5 * FRAME
  slam(title)
  for (const note of ['C3', 'G3', 'C4', 'E4', 'G4']) brass(title, 0.55, pitch(note), 0.13)
  singWobbo(title, pitch('G4'), 0.42)

  const stamp = 1.2 + 26 * FRAME
  slam(stamp, 0.8)
  for (const note of ['F3', 'C4', 'F4', 'A4', 'C5']) brass(stamp, 0.7, pitch(note), 0.13)
  boing(stamp + 0.1, 180, 0.2)

  // A roll of the drum leads over to the march.
  for (let i = 0; i < 12; i++) snare(2.8 + i * 0.1, 0.08 + i * 0.017)
  const notes = 'G4:0.5 A4:0.5 B4:0.5 C5:0.5 D5:0.5 B4:0.5'
  playMelody({ start: 2.8, beat: BEAT, notes }, (at, length, frequency) => brass(at, length, frequency, 0.15))
}

/** He is on his way. */
function playFirstRide() {
  crash(4)
  playMarch({ start: 4, beat: BEAT, chords: 'C = = = F = G = C = F = G =' })
  const notes = `${THEME} G5:0.5 F5:0.5 D5:0.5 B4:0.5`
  playMelody({ start: 4, beat: BEAT, notes }, (at, length, frequency) => brass(at, length, frequency, 0.24))
  singWobbo(4 + 2 * BEAT, pitch('G4'), 0.34, 0.1)
  singWobbo(4 + 10 * BEAT, pitch('C4'), 0.34, 0.1)
}

/** The project's name. */
function playImpactCard() {
  const start = 10.4
  slam(start, 1.1)
  playMarch({ start, beat: BEAT, chords: 'C = F = C = G E' })
  const notes = 'C5:1.5 E5:0.5 A5:1.5 F5:0.5 G5:1 E5:0.5 C5:0.5 D5:0.5 B4:0.5 E5:0.5 G#5:0.5'
  playMelody({ start, beat: BEAT, notes }, (at, length, frequency) => {
    brass(at, length, frequency, 0.2)
    brass(at, length, frequency / 2, 0.13)
  })
  slam(start + 48 * FRAME, 0.7)
}

/** Somebody is faster than he is: the theme comes in minor. */
function playSecondRide() {
  const start = 13.6
  crash(start)
  playMarch({ start, beat: BEAT, chords: 'Am = = = Dm = E = Am = Dm = E =' })
  const notes =
    'A4:0.5 A4:0.5 E4:1 C5:0.5 C5:0.5 A4:1  D5:0.5 C5:0.5 B4:0.5 A4:0.5 B4:1 E4:1  A4:0.5 A4:0.5 E4:1 C5:0.5 E5:0.5 F5:1  E5:0.5 D5:0.5 B4:0.5 G#4:0.5'
  playMelody({ start, beat: BEAT, notes }, (at, length, frequency) => {
    brass(at, length, frequency, 0.2)
    chop(at, [frequency * 2], 0.12, 0.2)
  })
  singWobbo(start + 2 * BEAT, pitch('E4'), 0.34, 0.11)
  singWobbo(start + 10 * BEAT, pitch('A3'), 0.34, 0.11)
}

/** Three, two, one. */
function playCountdown() {
  for (const [i, note] of ['G3', 'A3', 'B3'].entries()) {
    const at = 20 + i + 4 * FRAME
    slam(at)
    for (const part of [1, 1.5, 2]) brass(at, 0.5, pitch(note) * part, 0.15)
    sing(at, 0.34, pitch(note) * 2, ['o', 'a'], 0.12)
    const strokes = 4 + 4 * i
    for (let k = 0; k < strokes; k++) snare(at + 0.4 + (k * 0.5) / strokes, 0.06 + 0.03 * i)
  }
  whoosh(22.2, 0.85, 0.4)
}

/** Faster still, and a tone higher. */
function playThirdRide() {
  const start = 23
  const beat = 0.375
  crash(start)
  playMarch({ start, beat, chords: 'C = = = F = G = C = F G', semitonesUp: 2 })
  playMelody({ start, beat, notes: THEME, semitonesUp: 2 }, (at, length, frequency) => {
    brass(at, length, frequency, 0.21)
    brass(at, length, frequency * 0.75, 0.1)
  })
  slam(start + 58 * FRAME, 0.7)
  singWobbo(start + 2 * beat, pitch('A4'), 0.3, 0.1)
}

/** The end, with not a drop of tea spilled. */
function playOutro() {
  const start = 27.5 + 4 * FRAME
  slam(start, 1.2)
  for (const note of ['D2', 'D3', 'A3', 'D4', 'F#4', 'A4', 'D5']) brass(start, 0.9, pitch(note), 0.14)
  singWobbo(start, pitch('A4'), 0.65, 0.2)
  boing(start + 0.45, 240, 0.3)
  teacup(start + 0.95)
}

/** The record sticks: a moment of the song is played again and again, ever coarser. */
function stick({ at, from, length, times }) {
  const moment = sound.slice(Math.round(from * RATE), Math.round((from + length) * RATE))
  const first = Math.round(at * RATE)
  for (let turn = 0; turn < times; turn++) {
    // So many samples in a row are the same.
    const coarseness = 1 + 5 * turn
    for (let i = 0; i < moment.length; i++) {
      const edges = Math.min(1, i / 60, (moment.length - i) / 60)
      sound[first + turn * moment.length + i] = moment[i - (i % coarseness)] * edges * 0.85
    }
  }
}

/** The two moments in which the recording breaks. They repeat what was played just before. */
function playGlitches() {
  stick({ at: 9.6, from: 9.2, length: 0.1, times: 8 })
  stick({ at: 19.2, from: 18.8, length: 0.08, times: 10 })
  sing(9.62, 0.72, pitch('A4'), ['o', 'a'], 0.16, 0.45)
}

/** A small room around the song: its walls send everything back a little later. */
function addEchoes() {
  const echoes = [
    { after: 0.031, gain: 0.16 },
    { after: 0.047, gain: 0.13 },
    { after: 0.071, gain: 0.1 },
  ]
  for (const { after, gain } of echoes) {
    const delay = Math.round(after * RATE)
    for (let i = delay; i < sound.length; i++) sound[i] += sound[i - delay] * gain
  }
}

/** Writes the samples into the MP3 file that the application plays. */
function writeMp3(samples) {
  const file = join(import.meta.dirname, '../../renderer/catalog/celebration/song.mp3')
  const format = ['-r', '-s', '44.1', '--bitwidth', '16', '-m', 'm']
  const quality = ['-b', '64', '-q', '0']
  const { error, status, stderr } = spawnSync('lame', ['--silent', ...format, ...quality, '-', file], {
    input: Buffer.from(samples.buffer),
  })
  if (error || status) throw error ?? new Error(String(stderr))
}

/** In decibels below the loudest that there can be. */
function loudnessOf(samples) {
  const power = samples.reduce((sum, value) => sum + value * value, 0) / samples.length
  return Math.round(20 * Math.log10(Math.sqrt(power) / 32768))
}

playColdOpen()
playTitleSlam()
playFirstRide()
playImpactCard()
playSecondRide()
playCountdown()
playThirdRide()
playOutro()
playGlitches()
addEchoes()

// All as loud as it may be: the curve presses the peaks down in place of cutting them off.
const samples = Int16Array.from(sound, value => Math.tanh(value * 1.1) * 29000)
writeMp3(samples)
const loudness = Array.from({ length: Math.floor(SECONDS) }, (_, second) =>
  loudnessOf(samples.subarray(second * RATE, (second + 1) * RATE)),
)
console.log('dB, second by second:', loudness.join(' '))
