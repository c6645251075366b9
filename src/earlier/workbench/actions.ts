/**
 * What the buttons of the page do, by the name in their `data-action`. A name that ends in "-" stands for all that begin
 * with it, and is given the rest.
 */
export type Actions<Context> = Record<string, (context: Context, rest: string, pressed: HTMLElement) => unknown>

/** Does what an action stands for; false for one that isn't in the table. */
export function act<Context>(actions: Actions<Context>, context: Context, action: string, pressed: HTMLElement) {
  const [name] = Object.keys(actions)
    .filter(name => name === action || (name.endsWith('-') && action.startsWith(name)))
    .sort((one, other) => other.length - one.length)
  if (name === undefined) return false
  actions[name]!(context, action.slice(name.length), pressed)
  return true
}
