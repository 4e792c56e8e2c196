// What an agent does when no test has planned anything else: what the application's own prompts ask for.

/** A mark of the prompt or of the instructions, and the steps of the turn. */
const TURNS = [[/Reply with exactly the text (\S+)/, ([, text]) => [{ say: text }]]]

export function usualTurn(prompt, system) {
  for (const [mark, steps] of TURNS) {
    const found = mark.exec(prompt) ?? mark.exec(system)
    if (found) return steps(found, prompt, system)
  }
  return [{ say: 'Done.' }]
}
