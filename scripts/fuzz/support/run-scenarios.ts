export interface ScenarioRun<Scenario> {
  readonly scenarios: readonly Scenario[];
  /** How many run at a time. */
  readonly jobs: number;
  /** Resolves to the outcome. */
  readonly run: (scenario: Scenario) => Promise<string>;
  readonly describe: (scenario: Scenario) => string;
}

/** Runs all scenarios and prints how each ended, then their number by outcome. A failure sets the exit code. */
export async function runScenarios<Scenario>(options: ScenarioRun<Scenario>): Promise<void> {
  const {scenarios, jobs, run, describe} = options;
  const outcomes = new Map<string, number>();
  const queue = scenarios.values();
  async function work(): Promise<void> {
    for (const scenario of queue) {
      const outcome = await run(scenario).catch((error: unknown) => {
        console.error(error);
        process.exitCode = 1;
        return "FAILED";
      });
      console.log(`${describe(scenario)}: ${outcome}`);
      outcomes.set(outcome, (outcomes.get(outcome) ?? 0) + 1);
    }
  }
  await Promise.all(Array.from({length: jobs}, work));
  console.log(`Outcomes of ${scenarios.length} interruptions:`, Object.fromEntries(outcomes));
}
