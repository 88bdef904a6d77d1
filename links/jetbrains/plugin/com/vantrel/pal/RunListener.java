package com.vantrel.pal;

import com.intellij.execution.ExecutionListener;
import com.intellij.execution.process.ProcessHandler;
import com.intellij.execution.runners.ExecutionEnvironment;

/** Reports runs and debug sessions. Other ways to start a program, such as a profiler, count as runs. */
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
    // A stopped server can exit with 0.
    if (Boolean.TRUE.equals(process.getUserData(ProcessHandler.TERMINATION_REQUESTED))) return ".cancelled";
    return exitCode == 0 ? ".succeeded" : ".failed";
  }
}
