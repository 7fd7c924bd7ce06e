const CATEGORIES = {
  "Research and the web": [
    "Summarise today's top technology news in ten points, with a link to each source",
    "Compare three standing desks under €500 and recommend one",
    "Find five recent studies on sleep and memory, and sum up each",
    "Research what a heat pump costs to install and to run",
    "Collect the prices of the five best-known password managers in a table",
    "Write a one-page briefing on solid-state batteries, with sources",
    "Find free online courses on public speaking and rank them",
    "Check what reviewers say about this year's e-readers",
    "Make a timeline of the missions to Mars, with a link for each",
  ],
  "Travel and planning": [
    "Plan three days in Lisbon, with a walking route for each day",
    "Make a packing list for a week of hiking in autumn",
    "Compare train and plane from Paris to Milan by time and price",
    "Plan a week of vegetarian dinners, with one shopping list",
    "Draw up a checklist for moving house, week by week",
    "Plan a birthday party for twelve people on a small budget",
    "Put together a ten-day trip through Japan by rail",
    "Write an eight-week training plan for a first 10 km run",
  ],
  "Documents and writing": [
    "Summarise the documents in this folder on one page",
    "Write a one-page CV template that I can fill in",
    "Proofread the newest document in this folder and list the changes",
    "Draft a cover letter for a project manager's job",
    "Turn my notes in this folder into minutes with action items",
    "Write a welcome guide for a new colleague's first week",
    "Suggest a tidy structure for the files in this folder",
    "Draft a project proposal with goals, dates and risks",
  ],
  "Spreadsheets and numbers": [
    "Build a monthly household budget spreadsheet with categories and formulas",
    "Make a spreadsheet that compares renting and buying over 20 years",
    "Build a loan calculator with a month-by-month repayment table",
    "Make an invoice template that adds up tax and totals",
    "Clean up the CSV files in this folder and remove duplicates",
    "Build a savings plan that shows compound interest year by year",
    "Make a timesheet that totals the hours for each project",
    "Build a spreadsheet that splits a trip's costs among friends",
  ],
  "Email and communication": [
    "Draft a polite reminder for an overdue invoice",
    "Write three versions of an out-of-office reply",
    "Draft a letter asking my landlord to repair the heating",
    "Write a short weekly update for my team that I can reuse",
    "Draft a thank-you note to send after a job interview",
    "Write an invitation to a neighbourhood summer party",
  ],
  "Presentations and design": [
    "Outline a ten-slide pitch for a small coffee roastery",
    "Design a one-page website for a yoga studio",
    "Draw three simple logo ideas for a bakery as SVG files",
    "Make a flowchart of how an online order is handled",
    "Design a printable poster for a book swap",
    "Prepare a five-minute talk on saving energy at home",
  ],
  Learning: [
    "Make a four-week plan for learning everyday Spanish",
    "Explain how vaccines work, then quiz me with five questions",
    "Write 30 flashcards on the basics of statistics",
    "Make a one-page cheat sheet of spreadsheet formulas",
    "Teach me three chess openings, with the idea behind each",
  ],
  "Software and technical": [
    "Build a to-do list web app and open it in the browser",
    "Explain what the code in this folder does",
    "Write a script that renames photos by the date they were taken",
    "Find out what takes up the most space in this folder",
    "Build a small snake game that runs in the browser",
  ],
};

/** Each from another category. */
export function pickSuggestions(count = 3, random = Math.random): string[] {
  const below = (limit: number) => Math.floor(random() * limit);
  const categories = Object.values(CATEGORIES);
  for (let i = categories.length - 1; i > 0; i--) {
    const j = below(i + 1);
    [categories[i], categories[j]] = [categories[j] ?? [], categories[i] ?? []];
  }
  return categories.slice(0, count).flatMap((tasks) => tasks[below(tasks.length)] ?? []);
}
