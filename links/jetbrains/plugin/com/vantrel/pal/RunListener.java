package com.vantrel.pal;

import com.intellij.execution.ExecutionListener;
import com.intellij.execution.process.ProcessHandler;
import com.intellij.execution.runners.ExecutionEnvironment;

/** Runs and debug sessions. Whatever else starts a program, such as a profiler, runs it too. */
public final class RunListener implements ExecutionListener {
  private final Sessions sessions = new Sessions();

  @Override
  public void processStarted(String executor, ExecutionEnvironment environment, ProcessHandler process) {
    Pal.hears(pal -> pal.report(kind(executor) + ".started", sessions.begin(process)));
  }

  @Override
  public void processTerminated(
      String executor, ExecutionEnvironment environment, ProcessHandler process, int exitCode) {
    Pal.hears(pal -> pal.report(kind(executor) + outcome(process, exitCode), sessions.end(process)));
  }

  private static String kind(String executor) {
    return "Debug".equals(executor) ? "debug" : "run";
  }

  private static String outcome(ProcessHandler process, int exitCode) {
    // A server that is stopped may end well.
    if (Boolean.TRUE.equals(process.getUserData(ProcessHandler.TERMINATION_REQUESTED))) return ".cancelled";
    return exitCode == 0 ? ".succeeded" : ".failed";
  }
}
