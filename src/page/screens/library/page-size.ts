/** What fits into the window of a list in columns, so that pages need no scrolling. */
export const tilesThatFit = (): number => (innerWidth < 1190 ? 3 : 4) * (innerHeight < 800 ? 2 : 3)
