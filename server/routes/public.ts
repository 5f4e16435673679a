/*
 * Exports a bare Express router with no routes or middleware attached here.
 */
import { Router } from 'express';

export const publicRouter = Router();
