// Which git will do. An older one doesn't know the way in which it is given the user's token, and a clone would fail as if
// GitHub had refused that.
// Plain JavaScript: the start needs it before anything is built.

const OLDEST = [2, 34]

/** What is wrong with the git that says this of its version; null: nothing, as far as one can tell from it.
 * @type {(said: string) => string | null} */
export function gitTooOld(said) {
  const [version, major, minor] = /(\d+)\.(\d+)[.\d]*/.exec(said) ?? []
  if (!version || major > OLDEST[0] || (Number(major) === OLDEST[0] && minor >= OLDEST[1])) return null
  return `Plovin Arbenza takes git ${OLDEST.join('.')} or newer, and this is ${version.replace(/\.$/, '')}.`
}
