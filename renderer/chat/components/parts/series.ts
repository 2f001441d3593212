/** The colours that tell the series of a chart apart. */
export const SERIES = {
  light: ['#187b92', '#d08a2e', '#7a5cc2', '#3f8f57', '#c2565b', '#5b7fc4', '#8a8f2c', '#b0609f'],
  dark: ['#5fbdd1', '#e2b457', '#ab93e6', '#7cc48f', '#f28b82', '#8fb0ea', '#c3c76a', '#dd9fd0'],
};
