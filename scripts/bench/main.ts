import { readdirSync } from 'node:fs';

/*
 * Runs the benchmarks and prints their results: npm run bench [NAME …]
 * Each NAME.bench.ts in this folder exports a function that returns its figures by description.
 */
type Bench = () => Promise<Readonly<Record<string, string>>>;

const wanted = process.argv.slice(2);
for (const file of readdirSync(import.meta.dirname).toSorted()) {
  const name = /^(.*)\.bench\.ts$/.exec(file)?.[1];
  if (!name || (wanted.length > 0 && !wanted.includes(name))) continue;
  const { default: measure } = (await import(`./${file}`)) as { readonly default: Bench };
  console.log(`\n${name}`);
  try {
    for (const [meaning, figure] of Object.entries(await measure())) {
      console.log(`  ${figure.padStart(12)}  ${meaning}`);
    }
  } catch (error) {
    console.error(error);
    process.exitCode = 1;
  }
}
