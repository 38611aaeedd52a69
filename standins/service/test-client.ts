import {getCACertificates, setDefaultCACertificates} from "node:tls";
import {onTestFinished} from "vitest";
import {createService, type ServiceOptions} from "./service.ts";

export interface Answer {
  readonly status: number;
  // biome-ignore lint/suspicious/noExplicitAny: tests look into answers of every form
  readonly body: any;
}

/** A running service for one test, which this process trusts, with a way to ask it as the interface does. */
export async function startTestService(options: ServiceOptions = {}) {
  const service = createService(options);
  await service.start();
  onTestFinished(service.stop);
  if (!options.insecure)
    setDefaultCACertificates([...getCACertificates("default"), service.certificate().pem]);

  async function request(method: string, path: string, token?: string, body?: unknown): Promise<Answer> {
    const response = await fetch(`${service.address()}/api${path}`, {
      method,
      headers: {
        "Content-Type": "application/json",
        ...(token === undefined ? {} : {Authorization: `Bearer ${token}`}),
      },
      body: body === undefined ? undefined : JSON.stringify(body),
    });
    const text = await response.text();
    return {status: response.status, body: text === "" ? undefined : JSON.parse(text)};
  }

  return {service, request};
}
