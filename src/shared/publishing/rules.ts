export type Rule = [isBroken: boolean, message: string]

/** What is said of the rules that are broken, each thing once. */
export const complaints = (rules: Rule[]): string[] => [
  ...new Set(rules.flatMap(([isBroken, message]) => (isBroken ? message : []))),
]
