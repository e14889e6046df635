/*
 * Declares the types of the file server: `sendFile` answers one request, while `serveOrFind`
 * leaves out `server` if the page is already served.
 */
import type { IncomingMessage, Server, ServerResponse } from "node:http";

export function sendFile(
  folder: string,
  request: IncomingMessage,
  response: ServerResponse,
  kept?: ReadonlyMap<string, Uint8Array>,
): void;
export function serve(folder: string, port?: number): Promise<{ server: Server; url: string }>;
export function serveOrFind(folder: string, port: number): Promise<{ server?: Server; url: string } | null>;
