import type { IncomingMessage, Server, ServerResponse } from "node:http";

export function sendFile(folder: string, request: IncomingMessage, response: ServerResponse): void;
export function serve(folder: string, port?: number): Promise<{ server: Server; url: string }>;
