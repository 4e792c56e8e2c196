// OpenCode: has no account, so there is only its version to tell.

/** State: `version`. */
export default function opencode({ args, state }) {
  const { version = '1.19.5' } = state.get()
  if (args[0] === '--version') return void console.log(version)
  console.error(`Unknown arguments: ${args.join(' ')}`)
  return 1
}
